/**
 * The journal's editor without a window, for turning blocks into Markdown and back. It is loaded with the first
 * conversion, and asks for a browser's document, which exists only while a conversion runs: other libraries take a
 * global `window` as the sign that they are in a browser.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Window } from 'happy-dom'
import type { orvaleEditorSchema } from '#shared/editor/block-schema.ts'
import type { EntryBlock } from '#shared/entry-document.ts'

type HeadlessEditor = typeof orvaleEditorSchema.BlockNoteEditor

let editor: Promise<{ editor: HeadlessEditor; window: Window }> | undefined
let earlier: Promise<unknown> = Promise.resolve()

/** Runs a conversion when all earlier ones are done. Whether one of them failed is no matter to the others. */
export function withServerEditorDom<Result>(convert: (editor: HeadlessEditor) => Result): Promise<Result> {
  const conversion = earlier.then(async () => {
    editor ??= load()
    const { editor: ready, window } = await editor
    return inDocumentOf(window, () => convert(ready))
  })
  earlier = conversion.then(freeNodes, freeNodes)
  return conversion
}

/** Fails for a block that the editor does not take. */
export function toMarkdown(editor: HeadlessEditor, blocks: EntryBlock[]): string {
  return editor.blocksToMarkdownLossy(blocks as Parameters<typeof editor.blocksToMarkdownLossy>[0])
}

async function load() {
  const { Window } = await import('happy-dom')
  const { BlockNoteEditor } = await import('@blocknote/core')
  const { orvaleEditorSchema } = await import('#shared/editor/block-schema.ts')
  const window = new Window()
  const editor = inDocumentOf(window, () => BlockNoteEditor.create({ schema: orvaleEditorSchema }))
  await nextTurn() // the first conversion takes as long as all this
  return { window, editor }
}

function inDocumentOf<Result>(window: Window, run: () => Result): Result {
  Object.assign(globalThis, { window, document: window.document })
  try {
    return run()
  } finally {
    Reflect.deleteProperty(globalThis, 'window')
    Reflect.deleteProperty(globalThis, 'document')
  }
}

/** The document's nodes are freed only by a real turn of the event loop. Without it, years of days fill the memory. */
const freeNodes = () => nextTurn()
