/** The few pages that a person sees in the browser where the hosted service and the product's website would answer. */

const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)

const page = (title: string, content: string, head = '') => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
${head}
<style>
  :root { color-scheme: light dark }
  body { font: 17px/1.6 system-ui, sans-serif; max-width: 26rem; margin: 18vh auto; padding: 0 1.5rem }
  h1 { font-size: 1.4rem }
  input, button { font: inherit; padding: .5rem .8rem; box-sizing: border-box; width: 100%; margin: .4rem 0 }
</style>
<h1>${escapeHtml(title)}</h1>
${content}
</html>`

export const confirmedPage = page('Your address is confirmed', '<p>Go back to Orvale and sign in.</p>')

/** Without the token of a mailed link it asks for the address to which one goes. */
export function newPasswordPage(token: string | null): string {
  const fields = token
    ? `<input type="hidden" name="token" value="${escapeHtml(token)}">
<input type="password" name="password" required autofocus minlength="8" placeholder="New password" aria-label="New password">`
    : `<input type="email" name="email" required autofocus placeholder="you@example.com" aria-label="Email address">`
  return page(
    'Choose a new password',
    `<p>This is the one that you sign in with. Your encryption password stays as it is.</p>
<form method="post" action="new-password">
${fields}
<button onclick="return event.detail < 2">Continue</button>
</form>`,
  )
}

export const newPasswordLinkPage = page(
  'Follow the link',
  '<p>If an account has this address, a link now stands in the terminal from which you started Orvale.</p>',
)

export const passwordReplacedPage = page('Your new password counts', '<p>Go back to Orvale and sign in with it.</p>')

export const deadLinkPage = page(
  'This link no longer works',
  '<p>It was used before or is too old. Ask for a new one in Orvale.</p>',
)

/** Stands in for Google's own page: whoever gives an address is taken to be its owner. */
export function googlePage(fields: Record<string, string>): string {
  const hidden = Object.entries(fields).map(
    ([name, value]) => `<input type="hidden" name="${escapeHtml(name)}" value="${escapeHtml(value)}">`,
  )
  return page(
    'Sign in with a Google account',
    `<p>This is the local backend. No message goes to Google.</p>
<form method="post">
${hidden.join('\n')}
<input type="email" name="email" required autofocus placeholder="you@example.com" aria-label="Email address">
<button>Continue to Orvale</button>
</form>`,
  )
}

export function backToOrvalePage(link: string): string {
  const address = escapeHtml(link)
  return page(
    'Back to Orvale',
    `<p><a href="${address}">Open Orvale</a> if it does not open by itself.</p>`,
    `<meta http-equiv="refresh" content="0;url=${address}">`,
  )
}
