import { BlockNoteEditor } from '@blocknote/core'
import {
  BlockNoteViewRaw,
  FilePanelController,
  type FloatingUIOptions,
  FormattingToolbarController,
  SideMenu,
  SideMenuController,
} from '@blocknote/react'
import { TextSelection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { useTheme } from 'next-themes'
import {
  type DragEvent,
  memo,
  type ReactNode,
  type Ref,
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { type EntryBlock, walkBlocks } from '#shared/entry-document.ts'
import { stripImageBlocks } from '#shared/entry-images.ts'
import { writeMarkdown } from '#shared/markdown/write-markdown.ts'
import { Alert } from '../ui/alert.tsx'
import { cn } from '../ui/cn.ts'
import { EditorUiKitProvider, withoutDefaultUi } from './controls/editor-ui-kit.tsx'
import { TableHandles } from './controls/handles.tsx'
import { cleanCopiedText } from './corrections/copy-text.ts'
import { EscapeInDialogExtension } from './corrections/escape-in-dialog.ts'
import { PasteFromIndentedExtension } from './corrections/paste-from-indented.ts'
import { PasteLongWordsExtension } from './corrections/paste-long-words.ts'
import { RestoreCursorExtension } from './corrections/restore-cursor.ts'
import { DividerRuleExtension, moveCursorToText, replacedDividerRule } from './corrections/textless-blocks.ts'
import { replacedSelectionKeys, TextlessSelectionExtension } from './corrections/textless-selection.ts'
import { createToolbarPosition } from './corrections/toolbar-position.ts'
import { TypedBulletsExtension, TypedListsExtension, TypedQuotesExtension } from './corrections/typed-lists.ts'
import { linkPasteRulesOnly } from './corrections/typed-styles.ts'
import { DragHandleMenu } from './drag-handle-menu.tsx'
import { EditorFormattingToolbar } from './formatting-toolbar.tsx'
import { HighlightedBlocksExtension } from './highlighted-blocks.ts'
import { ImageFilePanel } from './images/image-file-panel.tsx'
import { createImageSources, type ImageSources } from './images/image-sources.ts'
import { pasteImages } from './images/paste-images.ts'
import { UNSUPPORTED_IMAGE_MESSAGE } from './images/upload.ts'
import { LinkHoverPopover } from './links/link-hover-popover.tsx'
import { pasteText } from './paste-text.ts'
import { replaceText } from './replace-text.ts'
import { type JournalBlockNoteEditor, journalEditorSchema } from './schema.ts'
import { closeEmptyMenu, EmojiMenu, SlashMenu } from './suggestion-menus.tsx'
import { replaceUnknownBlocks } from './unknown-blocks.ts'
import './editor.css'

/**
 * How long a message about missing images stays at least. Uploads take a while, and without this limit the next
 * keystroke would remove the message before anyone could read it.
 */
const MIN_PROBLEM_DURATION_MS = 5000

/** What is stored in the image block after the upload. */
interface UploadedImage {
  name: string
  url: string
}

export interface JournalEditorProps {
  /** Read only when the editor is created. Another document needs an editor with another `key`. */
  initialContent: EntryBlock[]
  /** Called with the whole document after every change. Errors that it throws are only logged. */
  onChange: (document: EntryBlock[]) => void
  editable?: boolean
  className?: string
  /** Shown under the text. */
  footer?: ReactNode
  /**
   * Uploads a file as the image of this block. It has to save the entry first, since the journal accepts images only
   * for blocks that it has stored.
   */
  onUploadImage?: (file: File, blockId: string) => Promise<UploadedImage>
  ref?: Ref<JournalEditorHandle>
}

export interface JournalEditorHandle {
  /** Returns the current document, or null if it can't be read. */
  getContent: () => EntryBlock[] | null
  /** Returns the document as Markdown without its images, or null if it can't be read. */
  getMarkdown: () => string | null
  focus: () => void
  /** Puts the cursor after the last text, where the user continues to write. */
  focusEnd: () => void
  /** Replaces the text and keeps the cursor in place. Returns false if the editor can't show the new text. */
  replaceText: (text: EntryBlock[]) => boolean
  /**
   * Removes these image blocks, because the entry can't contain their images. Blocks that are nested in them are kept.
   */
  removeImages: (blockIds: string[]) => void
}

/** The rich-text editor for the text of one day. */
export function JournalEditor({
  initialContent,
  onChange,
  onUploadImage,
  editable = true,
  ref,
  ...surface
}: JournalEditorProps) {
  const [pasteProblem, setPasteProblem] = useState<string | null>(null)
  const problemShownAt = useRef(0)
  const showProblem = useCallback((text: string) => {
    problemShownAt.current = performance.now()
    setPasteProblem(text)
  }, [])
  const uploadImage = useRef(onUploadImage)
  useLayoutEffect(() => {
    uploadImage.current = onUploadImage
  })

  const [images] = useState(createImageSources)
  // A layout effect runs before the image blocks request their images.
  useLayoutEffect(() => images.open(), [images])

  const [{ editor, isFullySupported }] = useState(() => {
    const create = (blocks: EntryBlock[]) => createEditor(blocks, { images, uploadImage, showProblem })
    try {
      return { editor: create(initialContent), isFullySupported: true }
    } catch {
      return { editor: create(replaceUnknownBlocks(initialContent, create([]).pmSchema)), isFullySupported: false }
    }
  })

  const reportChange = useEffectEvent(() => {
    if (!isFullySupported) return
    if (performance.now() - problemShownAt.current > MIN_PROBLEM_DURATION_MS) setPasteProblem(null)
    try {
      onChange(editor.document)
    } catch (error) {
      console.error('[JournalEditor] A change could not be reported:', error)
    }
  })
  useEffect(() => editor.onChange(() => reportChange()), [editor])

  useImperativeHandle(ref, () => createHandle(editor), [editor])
  return (
    <>
      {!isFullySupported && (
        <Alert className="mt-4 font-ui">
          Part of this entry comes from a newer Orvale. It can be read here, but not edited.
        </Alert>
      )}
      <EditorSurface
        {...surface}
        editor={editor}
        editable={editable && isFullySupported}
        pasteProblem={pasteProblem}
        showProblem={showProblem}
      />
    </>
  )
}

interface EditorServices {
  images: ImageSources
  uploadImage: RefObject<JournalEditorProps['onUploadImage']>
  showProblem: (text: string) => void
}

function createEditor(blocks: EntryBlock[], { images, uploadImage, showProblem }: EditorServices) {
  return BlockNoteEditor.create({
    schema: journalEditorSchema,
    ...(blocks.length > 0 && { initialContent: blocks as (typeof journalEditorSchema.PartialBlock)[] }),
    extensions: [
      HighlightedBlocksExtension(),
      DividerRuleExtension(),
      TextlessSelectionExtension(),
      PasteLongWordsExtension(),
      EscapeInDialogExtension(),
      RestoreCursorExtension(),
      PasteFromIndentedExtension(),
      TypedListsExtension,
      TypedBulletsExtension,
      TypedQuotesExtension,
    ],
    disableExtensions: [replacedDividerRule, replacedSelectionKeys],
    _tiptapOptions: linkPasteRulesOnly,
    tables: { headers: true },
    domAttributes: { editor: { 'aria-label': 'Journal entry' }, blockContent: { dir: 'auto' } },
    animations: false,
    dropCursor: { color: 'var(--color-pen)', width: 2 },
    resolveFileUrl: images.resolve,
    async uploadFile(file, blockId) {
      if (!blockId || !uploadImage.current) throw new Error('Image uploads are unavailable')
      const { name, url } = await uploadImage.current(file, blockId)
      return { props: { name, url, showPreview: true } }
    },
    pasteHandler({ event, editor, defaultPasteHandler }) {
      if (event.clipboardData && pasteImages(editor, event.clipboardData, showProblem)) return true
      const isHandled = pasteText(editor, event.clipboardData) || defaultPasteHandler()
      moveCursorToText(editor)
      return isHandled
    },
  })
}

function createHandle(editor: JournalBlockNoteEditor): JournalEditorHandle {
  return {
    getContent: () => tryOrWarn('Error getting content', () => editor.document),
    getMarkdown: () =>
      tryOrWarn('Error getting markdown', () => writeMarkdown(stripImageBlocks(editor.document as EntryBlock[]))),
    focus: () => editor.focus(),
    focusEnd: () => {
      const isVisibleText = ({ id, content }: EntryBlock) => Array.isArray(content) && isBlockVisible(editor, id)
      const last = [...walkBlocks(editor.document)].findLast(isVisibleText)
      if (last?.id) editor.setTextCursorPosition(last.id, 'end')
      editor.focus()
    },
    replaceText: (text) => replaceText(editor, text),
    removeImages: (blockIds) =>
      editor.transact(() => {
        for (const id of blockIds) {
          const block = editor.getBlock(id)
          if (block?.type === 'image') editor.replaceBlocks([block], block.children)
        }
      }),
  }
}

/** Whether a block is visible. Blocks inside a collapsed toggle list are not. */
const isBlockVisible = ({ domElement }: JournalBlockNoteEditor, id = '') =>
  domElement?.querySelector(`[data-node-type=blockContainer][data-id="${CSS.escape(id)}"]`)?.checkVisibility()

function tryOrWarn<Result>(warning: string, read: () => Result): Result | null {
  try {
    return read()
  } catch (error) {
    console.warn(`[JournalEditor] ${warning}`, error)
    return null
  }
}

interface EditorSurfaceProps extends Pick<JournalEditorProps, 'className' | 'footer'> {
  editor: JournalBlockNoteEditor
  editable: boolean
  pasteProblem: string | null
  showProblem: (text: string) => void
}

/** Memoized, so that typing stays fast: otherwise the editor would render again whenever the page around it does. */
const EditorSurface = memo(function EditorSurface({
  editor,
  editable,
  className,
  footer,
  pasteProblem,
  showProblem,
}: EditorSurfaceProps) {
  const { resolvedTheme } = useTheme()
  const [toolbarPosition] = useState(() => createToolbarPosition(editor))

  /**
   * Handles text and files that are dropped on the editor as if they were pasted there. An empty image block handles
   * its own drops.
   */
  function handleDrop(event: DragEvent) {
    const target = event.target as Element
    if (editable && insertDroppedText(editor, event)) return
    if (!event.dataTransfer.types.includes('Files') || target.closest('[data-slot=image-upload-area]')) return
    event.preventDefault()
    event.stopPropagation()
    const blockId = target.closest<HTMLElement>('[data-node-type=blockContainer]')?.dataset.id
    // BlockNote repeats a drop below the text as a synthetic event inside the text. Handle only the original event.
    if (!editable || 'synthetic' in event.nativeEvent) return
    if (blockId) editor.setTextCursorPosition(blockId)
    if (!pasteImages(editor, event.dataTransfer, showProblem)) showProblem(UNSUPPORTED_IMAGE_MESSAGE)
  }

  return (
    <div
      data-slot="journal-editor"
      data-readonly={!editable}
      data-has-footer={Boolean(footer)}
      className={cn('journal-editor flex flex-col', className)}
      onDropCapture={handleDrop}
      onKeyDownCapture={(event) => closeEmptyMenu(editor, event)}
      onCopy={cleanCopiedText}
      onCutCapture={() => moveCursorToFirstCell(editor)}
      onCut={cleanCopiedText}
    >
      <EditorUiKitProvider>
        <BlockNoteViewRaw
          editor={editor}
          editable={editable}
          theme={resolvedTheme === 'dark' ? 'dark' : 'light'}
          {...withoutDefaultUi}
        >
          <FormattingToolbarController
            formattingToolbar={EditorFormattingToolbar}
            floatingUIOptions={toolbarPosition}
          />
          <LinkHoverPopover />
          <SideMenuController sideMenu={JournalSideMenu} floatingUIOptions={alignWithFirstLine} />
          <FilePanelController filePanel={ImageFilePanel} floatingUIOptions={toolbarPosition} />
          <SlashMenu />
          <EmojiMenu />
          <TableHandles />
        </BlockNoteViewRaw>
      </EditorUiKitProvider>
      {editable && pasteProblem && (
        // Sticky, so that it is visible wherever the user has scrolled to.
        <p role="alert" className="sticky bottom-0 bg-page py-3 text-label text-danger">
          {pasteProblem}
        </p>
      )}
      {footer}
    </div>
  )
})

/**
 * Reverses a selection of table cells, so that the cursor is in its first cell after cutting. If the cells are pasted
 * again there, they return to their place instead of overwriting others.
 */
function moveCursorToFirstCell({
  prosemirrorView: view,
  prosemirrorState: { doc, selection, tr },
}: JournalBlockNoteEditor) {
  if (!(selection instanceof CellSelection)) return
  const cells = selection.ranges.map(({ $from }) => $from.pos - 1)
  view.dispatch(tr.setSelection(CellSelection.create(doc, Math.max(...cells), Math.min(...cells))))
}

/**
 * Inserts text that was dragged from another program or page, and returns whether it did. Leaves all other drops to
 * BlockNote: text dragged within an editor, and text that is dropped beside an image.
 */
function insertDroppedText(editor: JournalBlockNoteEditor, event: DragEvent): boolean {
  const { dataTransfer: data, clientX: left, clientY: top } = event
  const { prosemirrorView: view, prosemirrorState: state } = editor
  const isFromElsewhere = !view.dragging && !/data-pm-slice/.test(data.getData('text/html'))
  if (!isFromElsewhere || data.types.includes('Files') || !view.dom.contains(event.target as Element)) return false
  const target = view.posAtCoords({ left, top })
  if (!target || !state.doc.resolve(target.pos).parent.inlineContent) return false
  view.dispatch(state.tr.setSelection(TextSelection.create(state.doc, target.pos)))
  if (!pasteText(editor, data)) return false
  view.focus()
  event.preventDefault()
  event.stopPropagation()
  return true
}

/**
 * Centres the side menu on the first line of its block. BlockNote would calculate its position from the font sizes of
 * its own theme.
 */
const alignWithFirstLine: Partial<FloatingUIOptions> = {
  useFloatingOptions: {
    middleware: [
      {
        name: 'alignWithFirstLine',
        fn({ x, y, elements: { reference, floating } }) {
          const block = reference instanceof Element ? reference : reference.contextElement
          const text = block?.querySelector('.bn-inline-content')
          if (!block || !text) return { x, y }
          const lineHeight = Number.parseFloat(getComputedStyle(text).lineHeight)
          const lineTop = text.getBoundingClientRect().top - block.getBoundingClientRect().top
          return { x, y: y + lineTop + (lineHeight - floating.offsetHeight) / 2 }
        },
      },
    ],
  },
}

const JournalSideMenu = () => <SideMenu dragHandleMenu={DragHandleMenu} />
