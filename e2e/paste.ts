import type { Page } from 'playwright-core'

/** Pastes images and texts into the open entry. The keys of `texts` are MIME types. */
export function pasteFilesAndTexts(page: Page, files: ('image' | 'invalid')[], texts: Record<string, string> = {}) {
  return page.evaluate(`(async () => {
    const canvas = new OffscreenCanvas(800, 500)
    canvas.getContext('2d').fillRect(0, 0, 800, 500)
    const contents = { image: await canvas.convertToBlob({ type: 'image/png' }), invalid: 'no image' }
    const clipboardData = new DataTransfer()
    for (const [index, kind] of ${JSON.stringify(files)}.entries()) {
      clipboardData.items.add(new File([contents[kind]], 'image-' + (index + 1) + '.png', { type: 'image/png' }))
    }
    for (const [type, text] of ${JSON.stringify(Object.entries(texts))}) clipboardData.setData(type, text)
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.querySelector('.bn-editor').dispatchEvent(event)
  })()`)
}
