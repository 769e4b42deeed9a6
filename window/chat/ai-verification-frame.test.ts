import { expect, test } from 'vitest'
import { VERIFICATION_CENTER_ORIGIN } from '#config/environment.ts'
import { useBuiltPage } from '#dev/test-page.ts'

const openPage = await useBuiltPage('testing/page.html')

/** Stands in for the service's page: shows what it gets, and is ready when told. */
const verificationPage = `<p>Nothing yet</p><script>
  addEventListener('message', ({ data }) => { document.querySelector('p').textContent = JSON.stringify(data) })
  addEventListener('click', () => parent.postMessage({ type: 'TINFOIL_VERIFICATION_CENTER_READY' }, '*'))
</script>`

test('the proof reaches the page of the AI service, which alone can say that it holds', async () => {
  const page = await openPage({
    hash: '#/settings?section=security',
    colorScheme: 'dark',
    before: () => {
      const proof = { enclave: 'measured' }
      Object.assign(globalThis, { fakeAnswers: { 'shell:getAiVerificationDocument': () => proof } })
    },
  })
  await page.route(`${VERIFICATION_CENTER_ORIGIN}/**`, (route) =>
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
