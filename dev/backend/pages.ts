/** The few pages that a person sees in the browser where the hosted service and the product's website would answer. */

const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)

const page = (title: string, content: string, head = '') => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
${head}
<style>
  body { font: 17px/1.6 system-ui, sans-serif; max-width: 26rem; margin: 18vh auto; padding: 0 1.5rem; color-scheme: light dark }
  h1 { font-size: 1.4rem }
  input, button { font: inherit; padding: .5rem .8rem; box-sizing: border-box; width: 100%; margin: .4rem 0 }
</style>
<h1>${escapeHtml(title)}</h1>
${content}
</html>`

export const confirmedPage = page('Your address is confirmed', '<p>Go back to Orvale and sign in.</p>')

export const deadLinkPage = page(
  'This link no longer works',
  '<p>It was used before or is too old. Sign in to Orvale to get a new one.</p>',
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
