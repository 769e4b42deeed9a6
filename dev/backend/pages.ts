/** Web pages of the local backend. They replace Google's sign-in page and some pages of the product's website. */

const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)

const renderPage = (title: string, content: string, headContent = '') => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
${headContent}
<style>
  :root { color-scheme: light dark }
  body { font: 17px/1.6 system-ui, sans-serif; max-width: 26rem; margin: 18vh auto; padding: 0 1.5rem }
  h1 { font-size: 1.4rem }
  input, button { font: inherit; padding: .5rem .8rem; box-sizing: border-box; width: 100%; margin: .4rem 0 }
</style>
<h1>${escapeHtml(title)}</h1>
${content}
</html>`

export const emailConfirmedPage = renderPage('Your address is confirmed', '<p>Go back to Orvale and sign in.</p>')

/**
 * Returns the page for a forgotten password. Without a token, it asks for the email address to which a link should be
 * sent. With the token from that link, it asks for the new password.
 */
export function newPasswordPage(token: string | null): string {
  const fields = token
    ? `<input type="hidden" name="token" value="${escapeHtml(token)}">
<input type="password" name="password" required autofocus minlength="8" placeholder="New password" aria-label="New password">`
    : `<input type="email" name="email" required autofocus placeholder="you@example.com" aria-label="Email address">`
  return renderPage(
    'Choose a new password',
    `<p>This is the one that you sign in with. Your encryption password stays as it is.</p>
<form method="post" action="new-password">
${fields}
<button onclick="return event.detail < 2">Continue</button>
</form>`,
  )
}

export const newPasswordLinkSentPage = renderPage(
  'Follow the link',
  '<p>If an account has this address, a link now stands in the terminal from which you started Orvale.</p>',
)

export const passwordChangedPage = renderPage(
  'Your new password counts',
  '<p>Go back to Orvale and sign in with it.</p>',
)

export const invalidLinkPage = renderPage(
  'This link no longer works',
  '<p>It was used before or is too old. Ask for a new one in Orvale.</p>',
)

/** Replaces Google's sign-in page. The user can enter any email address and needs no password. */
export function googleSignInPage(fields: Record<string, string>): string {
  const hidden = Object.entries(fields).map(
    ([name, value]) => `<input type="hidden" name="${escapeHtml(name)}" value="${escapeHtml(value)}">`,
  )
  return renderPage(
    'Sign in with a Google account',
    `<p>This is the local backend. No message goes to Google.</p>
<form method="post">
${hidden.join('\n')}
<input type="email" name="email" required autofocus placeholder="you@example.com" aria-label="Email address">
<button>Continue to Orvale</button>
</form>`,
  )
}

export function renderReturnToOrvalePage(link: string): string {
  const escapedLink = escapeHtml(link)
  return renderPage(
    'Back to Orvale',
    `<p><a href="${escapedLink}">Open Orvale</a> if it does not open by itself.</p>`,
    `<meta http-equiv="refresh" content="0;url=${escapedLink}">`,
  )
}
