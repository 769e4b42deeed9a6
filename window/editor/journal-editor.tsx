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
import { besidePhoto } from './corrections/beside-photo.ts'
import { copyOnlyWords } from './corrections/copy-text.ts'
import { LeaveDialogExtension } from './corrections/leave-dialog.ts'
import { LongWordsExtension } from './corrections/long-words.ts'
import { PasteFromIndentedExtension } from './corrections/paste-from-indented.ts'
import { DividerRuleExtension, leaveTextlessBlock, replacedDividerRule } from './corrections/textless-blocks.ts'
import { replacedSelectionKeys, TextlessSelectionExtension } from './corrections/textless-selection.ts'
import { TypedBulletsExtension, TypedListsExtension, TypedQuotesExtension } from './corrections/typed-lists.ts'
import { plainPaste } from './corrections/typed-styles.ts'
import { WayBackExtension } from './corrections/way-back.ts'
import { DragHandleMenu } from './drag-handle-menu.tsx'
import { EditorFormattingToolbar } from './formatting-toolbar.tsx'
import { ImageFilePanel } from './images/image-file-panel.tsx'
import { createImageSources } from './images/image-sources.ts'
import { takeImages } from './images/paste-images.ts'
import { NO_SUPPORTED_IMAGE } from './images/upload.ts'
import { LinkHoverPopover } from './links/link-hover-popover.tsx'
import { MarkedBlocksExtension } from './marked-blocks.ts'
import { withoutNewerBlocks } from './newer-blocks.ts'
import { pasteText } from './paste-text.ts'
import { type JournalKitEditor, journalEditorSchema } from './schema.ts'
import { EmojiMenu, leaveEmptyMenu, SlashMenu } from './slash-menu.tsx'
import { takeText } from './take-text.ts'
import './editor.css'

/** Photos take a while, and whoever writes on meanwhile would clear away at once that some are missing. */
const READING_TIME_MS = 5000

/** What the image block gets once the image is in the journal. */
interface UploadedImage {
  name: string
  url: string
}

export interface JournalEditorProps {
  /** Read once, when the editor is created. Another document needs another `key`. */
  initialContent: EntryBlock[]
  /** Called after every change, with the whole document. What it throws is ignored. */
  onChange: (document: EntryBlock[]) => void
  editable?: boolean
  className?: string
  /** Shown under the text. */
  footer?: ReactNode
  /** Saves the entry, so that its image block is known, and brings the file into the journal. */
  onUploadImage?: (file: File, blockId: string) => Promise<UploadedImage>
  ref?: Ref<JournalEditorHandle>
}

export interface JournalEditorHandle {
  /** The document as it stands, or null when it can't be read. */
  getContent: () => EntryBlock[] | null
  /** The document as Markdown, without its images, or null when it can't be read. */
  getMarkdown: () => string | null
  focus: () => void
  /** Behind the last words, where one goes on writing. */
  focusEnd: () => void
  /** Shows another text in place of this one, without disturbing who writes in it. False when that is impossible. */
  takeText: (text: EntryBlock[]) => boolean
  /** Takes these image blocks out, for images that the entry may not hold. What was nested in them stays. */
  removeImages: (blockIds: string[]) => void
}

/** The writing surface of one day. */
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
  // Before any block asks for its image.
  useLayoutEffect(() => images.open(), [images])

  const [{ editor, isWhole }] = useState(() => {
    const create = (blocks: EntryBlock[]) =>
      BlockNoteEditor.create({
        schema: journalEditorSchema,
        ...(blocks.length > 0 && { initialContent: blocks as (typeof journalEditorSchema.PartialBlock)[] }),
        extensions: [
          MarkedBlocksExtension(),
          DividerRuleExtension(),
          TextlessSelectionExtension(),
          LongWordsExtension(),
          LeaveDialogExtension(),
          WayBackExtension(),
          PasteFromIndentedExtension(),
          TypedListsExtension,
          TypedBulletsExtension,
          TypedQuotesExtension,
        ],
        disableExtensions: [replacedDividerRule, replacedSelectionKeys],
        _tiptapOptions: plainPaste,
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
          if (event.clipboardData && takeImages(editor, event.clipboardData, showProblem)) return true
          const isHandled = pasteText(editor, event.clipboardData) || defaultPasteHandler()
          leaveTextlessBlock(editor)
          return isHandled
        },
      })
    try {
      return { editor: create(initialContent), isWhole: true }
    } catch {
      return { editor: create(withoutNewerBlocks(initialContent, create([]).pmSchema)), isWhole: false }
    }
  })

  const report = useEffectEvent(() => {
    if (!isWhole) return
    if (performance.now() - problemShownAt.current > READING_TIME_MS) setPasteProblem(null)
    try {
      onChange(editor.document)
    } catch (error) {
      console.error('[JournalEditor] A change could not be reported:', error)
    }
  })
  useEffect(() => editor.onChange(() => report()), [editor])

  useImperativeHandle(ref, () => createHandle(editor), [editor])
  return (
    <>
      {!isWhole && (
        <Alert className="mt-4 font-ui">
          Part of this entry comes from a newer Orvale. It can be read here, but not edited.
        </Alert>
      )}
      <Surface
        {...surface}
        editor={editor}
        editable={editable && isWhole}
        pasteProblem={pasteProblem}
        showProblem={showProblem}
      />
    </>
  )
}

function createHandle(editor: JournalKitEditor): JournalEditorHandle {
  return {
    getContent: () => orWarn('Error getting content', () => editor.document),
    getMarkdown: () =>
      orWarn('Error getting markdown', () => writeMarkdown(stripImageBlocks(editor.document as EntryBlock[]))),
    focus: () => editor.focus(),
    focusEnd: () => {
      const takesWords = ({ id, content }: EntryBlock) => Array.isArray(content) && isShown(editor, id)
      const last = [...walkBlocks(editor.document)].findLast(takesWords)
      if (last?.id) editor.setTextCursorPosition(last.id, 'end')
      editor.focus()
    },
    takeText: (text) => takeText(editor, text),
    removeImages: (blockIds) =>
      editor.transact(() => {
        for (const id of blockIds) {
          const block = editor.getBlock(id)
          if (block?.type === 'image') editor.replaceBlocks([block], block.children)
        }
      }),
  }
}

/** A closed list hides the lines within it. */
const isShown = ({ domElement }: JournalKitEditor, id = '') =>
  domElement?.querySelector(`[data-node-type=blockContainer][data-id="${CSS.escape(id)}"]`)?.checkVisibility()

function orWarn<Result>(warning: string, read: () => Result): Result | null {
  try {
    return read()
  } catch (error) {
    console.warn(`[JournalEditor] ${warning}`, error)
    return null
  }
}

interface SurfaceProps extends Pick<JournalEditorProps, 'className' | 'footer'> {
  editor: JournalKitEditor
  editable: boolean
  pasteProblem: string | null
  showProblem: (text: string) => void
}

/** Not drawn again when only the page around it is: that would cost with every letter. */
const Surface = memo(function Surface({
  editor,
  editable,
  className,
  footer,
  pasteProblem,
  showProblem,
}: SurfaceProps) {
  const { resolvedTheme } = useTheme()
  const [floating] = useState(() => besidePhoto(editor))

  /** What falls into the text from elsewhere is taken as if pasted there. An empty image block takes its own. */
  function takeDropped(event: DragEvent) {
    const target = event.target as Element
    if (editable && dropText(editor, event)) return
    if (!event.dataTransfer.types.includes('Files') || target.closest('[data-slot=image-upload-area]')) return
    event.preventDefault()
    event.stopPropagation()
    const blockId = target.closest<HTMLElement>('[data-node-type=blockContainer]')?.dataset.id
    // What falls below the text the editor kit sends there once more.
    if (!editable || 'synthetic' in event.nativeEvent) return
    if (blockId) editor.setTextCursorPosition(blockId)
    if (!takeImages(editor, event.dataTransfer, showProblem)) showProblem(NO_SUPPORTED_IMAGE)
  }

  return (
    <div
      data-slot="journal-editor"
      data-readonly={!editable}
      data-has-footer={Boolean(footer)}
      className={cn('journal-editor flex flex-col', className)}
      onDropCapture={takeDropped}
      onKeyDownCapture={(event) => leaveEmptyMenu(editor, event)}
      onCopy={copyOnlyWords}
      onCutCapture={() => startAtFirstCell(editor)}
      onCut={copyOnlyWords}
    >
      <EditorUiKitProvider>
        <BlockNoteViewRaw
          editor={editor}
          editable={editable}
          theme={resolvedTheme === 'dark' ? 'dark' : 'light'}
          {...withoutDefaultUi}
        >
          <FormattingToolbarController formattingToolbar={EditorFormattingToolbar} floatingUIOptions={floating} />
          <LinkHoverPopover />
          <SideMenuController sideMenu={JournalSideMenu} floatingUIOptions={besideFirstLine} />
          <FilePanelController filePanel={ImageFilePanel} floatingUIOptions={floating} />
          <SlashMenu />
          <EmojiMenu />
          <TableHandles />
        </BlockNoteViewRaw>
      </EditorUiKitProvider>
      {editable && pasteProblem && (
        // In view, however long the day is.
        <p role="alert" className="sticky bottom-0 bg-page py-3 text-label text-danger">
          {pasteProblem}
        </p>
      )}
      {footer}
    </div>
  )
})

/** Where the cursor then is, and whoever pastes them again right away writes over no others. */
function startAtFirstCell({ prosemirrorView: view, prosemirrorState: { doc, selection, tr } }: JournalKitEditor) {
  if (!(selection instanceof CellSelection)) return
  const cells = selection.ranges.map(({ $from }) => $from.pos - 1)
  view.dispatch(tr.setSelection(CellSelection.create(doc, Math.max(...cells), Math.min(...cells))))
}

/** Words of other programs and pages. Those of an editor it moves by itself, and beside a photo the kit finds the place. */
function dropText(editor: JournalKitEditor, event: DragEvent): boolean {
  const { dataTransfer: data, clientX: left, clientY: top } = event
  const { prosemirrorView: view, prosemirrorState: state } = editor
  const isFromElsewhere = !view.dragging && !/data-pm-slice/.test(data.getData('text/html'))
  if (!isFromElsewhere || data.types.includes('Files') || !view.dom.contains(event.target as Element)) return false
  const place = view.posAtCoords({ left, top })
  if (!place || !state.doc.resolve(place.pos).parent.inlineContent) return false
  view.dispatch(state.tr.setSelection(TextSelection.create(state.doc, place.pos)))
  if (!pasteText(editor, data)) return false
  view.focus()
  event.preventDefault()
  event.stopPropagation()
  return true
}

/** The editor kit knows only the sizes of its own type. */
const besideFirstLine: Partial<FloatingUIOptions> = {
  useFloatingOptions: {
    middleware: [
      {
        name: 'besideFirstLine',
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
