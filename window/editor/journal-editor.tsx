import { BlockNoteEditor } from '@blocknote/core'
import {
  BlockNoteViewRaw,
  FilePanelController,
  FormattingToolbarController,
  SideMenu,
  SideMenuController,
} from '@blocknote/react'
import { useTheme } from 'next-themes'
import {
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
import { blocksToMarkdown } from '#shared/markdown/blocks-to-markdown.ts'
import { Alert } from '../ui/alert.tsx'
import { cn } from '../ui/cn.ts'
import { EditorUiKitProvider, withoutDefaultUi } from './controls/editor-ui-kit.tsx'
import { TableHandles } from './controls/handles.tsx'
import { cleanCopiedText } from './corrections/copy-text.ts'
import { endSelectionAtFirstCell } from './corrections/cut-cells.ts'
import { EscapeInDialogExtension } from './corrections/escape-in-dialog.ts'
import { PasteFromIndentedExtension } from './corrections/paste-from-indented.ts'
import { PasteLongWordsExtension } from './corrections/paste-long-words.ts'
import { RestoreCursorExtension } from './corrections/restore-cursor.ts'
import { SelectAllExtension } from './corrections/select-all.ts'
import { alignWithFirstLine } from './corrections/side-menu-position.ts'
import { DividerRuleExtension, moveCursorToText, replacedDividerRule } from './corrections/textless-blocks.ts'
import { replacedSelectionKeys, TextlessSelectionExtension } from './corrections/textless-selection.ts'
import { createToolbarPositionOptions } from './corrections/toolbar-position.ts'
import { TypedBulletsExtension, TypedListsExtension, TypedQuotesExtension } from './corrections/typed-lists.ts'
import { linkPasteRulesOnly } from './corrections/typed-styles.ts'
import { DragHandleMenu } from './drag-handle-menu.tsx'
import { handleDrop } from './drop.ts'
import { EditorFormattingToolbar } from './formatting-toolbar.tsx'
import { HighlightedBlocksExtension } from './highlighted-blocks.ts'
import { ImageFilePanel } from './images/image-file-panel.tsx'
import { createImageSources, type ImageSources } from './images/image-sources.ts'
import { pasteImages } from './images/paste-images.ts'
import { LinkHoverPopover } from './links/link-hover-popover.tsx'
import { pasteHtmlOrText } from './paste-text.ts'
import { replaceEditorText } from './replace-text.ts'
import { type JournalBlockNoteEditor, journalEditorSchema } from './schema.ts'
import { closeEmptyMenuAndForwardKey, EmojiMenu, SlashMenu } from './suggestion-menus.tsx'
import { replaceUnknownBlocks } from './unknown-blocks.ts'
import './editor.css'

/**
 * The shortest time that a message about missing images stays visible. After a slow upload, the user may already be
 * typing again when the message appears, and the next keystroke would remove it.
 */
const MIN_PROBLEM_DURATION_MS = 5000

/** What is stored in the image block after the upload. */
interface UploadedImage {
  name: string
  url: string
}

export interface JournalEditorProps {
  /** Used only when the editor is created. To show another document, render an editor with another `key`. */
  initialContent: EntryBlock[]
  /** Called with the whole document after every change. Errors that it throws are only logged. */
  onChange: (document: EntryBlock[]) => void
  editable?: boolean
  className?: string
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
  /** Puts the cursor at the end of the last text, where the user continues to write. */
  focusEnd: () => void
  /** Replaces the text and keeps the cursor in place. Returns false if the editor can't show the new text. */
  replaceText: (text: EntryBlock[]) => boolean
  /**
   * Removes the blocks of images that the journal has refused to store in this entry. Blocks that are nested in an
   * image block are kept.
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
  const { pasteProblem, showProblem, removeReadProblem } = usePasteProblem()
  const { editor, isFullySupported } = useEditor(initialContent, onUploadImage, showProblem)

  const reportChange = useEffectEvent(() => {
    if (!isFullySupported) return
    removeReadProblem()
    try {
      onChange(editor.document)
    } catch (error) {
      console.error('[JournalEditor] A change could not be reported:', error)
    }
  })
  useEffect(() => editor.onChange(() => reportChange()), [editor])

  useImperativeHandle(ref, () => createEditorHandle(editor), [editor])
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

/** The message about images that could not be pasted. */
function usePasteProblem() {
  const [pasteProblem, setPasteProblem] = useState<string | null>(null)
  const shownAt = useRef(0)
  const showProblem = useCallback((text: string) => {
    shownAt.current = performance.now()
    setPasteProblem(text)
  }, [])
  /** Removes the message if it has been visible for long enough to be read. */
  const removeReadProblem = () => {
    if (performance.now() - shownAt.current > MIN_PROBLEM_DURATION_MS) setPasteProblem(null)
  }
  return { pasteProblem, showProblem, removeReadProblem }
}

/** Creates the editor once. It always calls the latest `onUploadImage`. */
function useEditor(
  initialContent: EntryBlock[],
  onUploadImage: JournalEditorProps['onUploadImage'],
  showProblem: (text: string) => void,
) {
  const uploadImage = useRef(onUploadImage)
  useLayoutEffect(() => {
    uploadImage.current = onUploadImage
  })

  const [images] = useState(createImageSources)
  // Call `open` in a layout effect, because it must run before the image blocks request their images.
  useLayoutEffect(() => images.open(), [images])

  const [result] = useState(() => createEditorOrFallback(initialContent, { images, uploadImage, showProblem }))
  return result
}

interface EditorServices {
  images: ImageSources
  uploadImage: RefObject<JournalEditorProps['onUploadImage']>
  showProblem: (text: string) => void
}

/**
 * Creates the editor. If the text contains blocks that the editor doesn't support, the editor shows a simplified copy
 * of the text. This copy must not be saved.
 */
function createEditorOrFallback(blocks: EntryBlock[], services: EditorServices) {
  try {
    return { editor: createEditor(blocks, services), isFullySupported: true }
  } catch {
    const { pmSchema } = createEditor([], services)
    return { editor: createEditor(replaceUnknownBlocks(blocks, pmSchema), services), isFullySupported: false }
  }
}

function createEditor(blocks: EntryBlock[], { images, uploadImage, showProblem }: EditorServices) {
  return BlockNoteEditor.create({
    schema: journalEditorSchema,
    ...(blocks.length > 0 && { initialContent: blocks as (typeof journalEditorSchema.PartialBlock)[] }),
    extensions: createExtensions(),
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
      const isHandled = pasteHtmlOrText(editor, event.clipboardData) || defaultPasteHandler()
      moveCursorToText(editor)
      return isHandled
    },
  })
}

const createExtensions = () => [
  HighlightedBlocksExtension(),
  DividerRuleExtension(),
  SelectAllExtension(),
  TextlessSelectionExtension(),
  PasteLongWordsExtension(),
  EscapeInDialogExtension(),
  RestoreCursorExtension(),
  PasteFromIndentedExtension(),
  TypedListsExtension,
  TypedBulletsExtension,
  TypedQuotesExtension,
]

function createEditorHandle(editor: JournalBlockNoteEditor): JournalEditorHandle {
  return {
    getContent: () => tryOrWarn('Error getting content', () => editor.document),
    getMarkdown: () =>
      tryOrWarn('Error getting markdown', () => blocksToMarkdown(stripImageBlocks(editor.document as EntryBlock[]))),
    focus: () => editor.focus(),
    focusEnd: () => focusEnd(editor),
    replaceText: (text) => replaceEditorText(editor, text),
    removeImages: (blockIds) => removeImages(editor, blockIds),
  }
}

function focusEnd(editor: JournalBlockNoteEditor): void {
  const isVisibleText = ({ id, content }: EntryBlock) => Array.isArray(content) && isBlockVisible(editor, id)
  const lastTextBlock = [...walkBlocks(editor.document)].findLast(isVisibleText)
  if (lastTextBlock?.id) editor.setTextCursorPosition(lastTextBlock.id, 'end')
  editor.focus()
}

/** Whether a block is visible. Blocks inside a collapsed toggle list are not. */
function isBlockVisible(editor: JournalBlockNoteEditor, blockId = ''): boolean {
  const selector = `[data-node-type=blockContainer][data-id="${CSS.escape(blockId)}"]`
  return editor.domElement?.querySelector(selector)?.checkVisibility() ?? false
}

function removeImages(editor: JournalBlockNoteEditor, blockIds: string[]): void {
  editor.transact(() => {
    for (const id of blockIds) {
      const block = editor.getBlock(id)
      if (block?.type === 'image') editor.replaceBlocks([block], block.children)
    }
  })
}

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
  const [toolbarPositionOptions] = useState(() => createToolbarPositionOptions(editor))

  return (
    <div
      data-slot="journal-editor"
      data-readonly={!editable}
      data-has-footer={Boolean(footer)}
      className={cn('journal-editor flex flex-col', className)}
      onDropCapture={(event) => handleDrop(editor, event, { editable, showProblem })}
      onKeyDownCapture={(event) => closeEmptyMenuAndForwardKey(editor, event)}
      onCopy={cleanCopiedText}
      onCutCapture={() => endSelectionAtFirstCell(editor)}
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
            floatingUIOptions={toolbarPositionOptions}
          />
          <LinkHoverPopover />
          <SideMenuController sideMenu={JournalSideMenu} floatingUIOptions={alignWithFirstLine} />
          <FilePanelController filePanel={ImageFilePanel} floatingUIOptions={toolbarPositionOptions} />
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

const JournalSideMenu = () => <SideMenu dragHandleMenu={DragHandleMenu} />
