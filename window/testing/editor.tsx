/**
 * Shows only the editor of a day. A fake bridge replaces the main process. Tests open this page in a real browser, and
 * you can open it to try the editor by hand. In the browser's console, `journalEditor.show([…])` opens another
 * document, and `journalEditor.document` is the latest document that the editor has reported.
 */

import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import type { EntryBlock } from '#shared/entry-document.ts'
import { JournalEditor, type JournalEditorHandle, type JournalEditorProps } from '../editor/journal-editor.tsx'
import { SpellcheckContextMenu } from '../frame/spellcheck-context-menu.tsx'
import { Dialog, DialogContent, DialogTitle } from '../ui/dialog.tsx'
import { applyStoredTheme, WindowTheme } from '../window-theme.tsx'
import { installFakeBridge } from './fake-bridge.ts'
import '../theme.css'

async function createPngWithText(text: string): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(1200, 800)
  const context = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D
  context.fillStyle = '#7d95a8'
  context.fillRect(0, 0, 1200, 800)
  context.fillStyle = '#fff'
  context.font = '80px sans-serif'
  context.fillText(text, 80, 420)
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
}

const fakeBridge = installFakeBridge({
  'spellcheck:replace': () => {},
  'attachments:readImage': async (id) => ({
    status: 'available',
    bytes: await createPngWithText(id.slice(-4)), // the end of the id, so that images can be told apart
    mimeType: 'image/png',
  }),
})

const root = createRoot(document.getElementById('root') as HTMLElement)
let renderCount = 0

const journalEditor = {
  handle: null as JournalEditorHandle | null,
  document: [] as EntryBlock[],
  changes: 0,
  uploads: [] as string[],
  /** Called for each image that is uploaded. Replace it to test slow or failing uploads. */
  upload: async (_file: File): Promise<void> => {},
  show(
    initialContent: EntryBlock[],
    { inDialog = false, ...props }: Partial<JournalEditorProps> & { inDialog?: boolean } = {},
  ) {
    journalEditor.document = initialContent
    const editor = (
      <JournalEditor
        key={++renderCount}
        initialContent={initialContent}
        onChange={(document) => {
          journalEditor.document = document
          journalEditor.changes += 1
        }}
        onUploadImage={async (file) => {
          journalEditor.uploads.push(file.name)
          await journalEditor.upload(file)
          return { name: file.name, url: `orvale-attachment:${crypto.randomUUID()}` }
        }}
        ref={(handle) => {
          journalEditor.handle = handle
        }}
        {...props}
      />
    )
    root.render(
      <StrictMode>
        <WindowTheme>
          <main className="mx-auto max-w-write px-6">{!inDialog && editor}</main>
          <Dialog open={inDialog} onOpenChange={() => journalEditor.hide()}>
            <DialogContent>
              <DialogTitle>Day</DialogTitle>
              {editor}
            </DialogContent>
          </Dialog>
          <SpellcheckContextMenu />
        </WindowTheme>
      </StrictMode>,
    )
  },
  hide: () => root.render(null),
}

Object.assign(globalThis, { fakeBridge, journalEditor })
applyStoredTheme()
journalEditor.show([])
