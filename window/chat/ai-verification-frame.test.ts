import { expect, test } from 'vitest'
import { TINFOIL_VERIFICATION_CENTER_ORIGIN } from '#config/environment.ts'
import { useBuiltPage } from '#dev/test-page.ts'

const openPage = await useBuiltPage('testing/page.html')

/**
 * Replaces the service's page. It shows the messages that it receives, and reports a successful check when it is
 * clicked.
 */
const verificationPage = `<p>Nothing yet</p><script>
  addEventListener('message', ({ data }) => { document.querySelector('p').textContent = JSON.stringify(data) })
  parent.postMessage({ type: 'TINFOIL_REQUEST_VERIFICATION_DOCUMENT' }, '*')
  addEventListener('click', () => parent.postMessage({ type: 'TINFOIL_VERIFICATION_CENTER_READY' }, '*'))
</script>`

test('sends the document to the verification page, and only believes that page when it reports success', async () => {
  const page = await openPage({
    hash: '#/settings?section=security',
    colorScheme: 'dark',
    before: () => {
      const verificationDocument = { enclave: 'measured' }
      Object.assign(globalThis, { fakeAnswers: { 'shell:getAiVerificationDocument': () => verificationDocument } })
    },
  })
  await page.route(`${TINFOIL_VERIFICATION_CENTER_ORIGIN}/**`, (route) =>
    route.fulfill({ contentType: 'text/html', body: verificationPage }),
  )
  await page.getByRole('button', { name: 'View verification' }).click()
  const frame = page.frameLocator('iframe')
  await frame.getByText('{"type":"TINFOIL_VERIFICATION_DOCUMENT","document":{"enclave":"measured"}}').waitFor()
  expect(await page.locator('iframe').getAttribute('src')).toContain('?darkMode=true&showHeader=true')

  const status = page.getByRole('dialog').getByRole('status')
  await page.evaluate(() => postMessage({ type: 'TINFOIL_VERIFICATION_CENTER_READY' }, '*'))
  await page.waitForTimeout(100)
  expect(await status.innerText()).toBe('Ready')
  await frame.locator('p').click()
  await expect.poll(() => status.innerText()).toBe('Verified')
})

test("shows a message instead of the browser's error page when there is no connection", async () => {
  const page = await openPage({ hash: '#/settings?section=security' })
  await page.route(`${TINFOIL_VERIFICATION_CENTER_ORIGIN}/**`, (route) => route.abort())
  await page.getByRole('button', { name: 'View verification' }).click()
  await page.getByText('The verification page can’t be reached right now.').waitFor()
  expect(await page.locator('iframe').evaluate((frame) => getComputedStyle(frame).opacity)).toBe('0')
})
