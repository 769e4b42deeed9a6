/**
 * Creates the BlockNote editor for a message. This takes longer than a frame, so the composer first shows a plain
 * `textarea`. Text that is typed there is moved to the editor.
 */

import { BlockNoteEditor } from '@blocknote/core'
import { type RefObject, useCallback, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { walkBlocks } from '#shared/entry-document.ts'
import { prepareCopiedHtml } from '../../editor/corrections/copied-html.ts'
import { EscapeInDialogExtension } from '../../editor/corrections/escape-in-dialog.ts'
import { PasteFromIndentedExtension } from '../../editor/corrections/paste-from-indented.ts'
import { PasteLongWordsExtension } from '../../editor/corrections/paste-long-words.ts'
import { TypedBulletsExtension, TypedListsExtension } from '../../editor/corrections/typed-lists.ts'
import { linkPasteRulesOnly } from '../../editor/corrections/typed-styles.ts'
import { pasteWithOuterWhitespace } from '../../editor/paste-text.ts'
import { prependMarkdown, readComposerMarkdown, setComposerMarkdown } from './composer-markdown.ts'
import { type ComposerBlockNoteEditor, composerEditorSchema } from './composer-schema.ts'
import { SpaceAfterMentionExtension } from './space-after-mention.ts'

interface ComposerEditorOptions {
  textarea: RefObject<HTMLTextAreaElement | null>
  /** The message as Markdown. */
  value: string
  onValueChange: (text: string) => void
  placeholder: string
  labelId: string
  helpId: string
}

export function useComposerEditor(options: ComposerEditorOptions) {
  const { textarea, value, onValueChange } = options
  const editor = useEditorAfterFirstPaint(options)

  const focusEnd = useCallback(() => {
    if (editor) focusEndOfText(editor)
    else textarea.current?.focus()
  }, [editor, textarea])

  const appendText = useCallback(
    (text: string) => {
      focusEnd()
      // Use BlockNote's own method. With `execCommand`, the text would reach the document a moment later, when the
      // editor may already be gone.
      if (editor) editor.insertInlineContent(text, { updateSelection: true })
      else document.execCommand('insertText', false, text)
    },
    [editor, focusEnd],
  )

  // Move the cursor to the end of a restored message. The browser would put it at the start.
  useLayoutEffect(() => {
    const field = textarea.current
    field?.setSelectionRange(field.value.length, field.value.length)
  }, [textarea])

  useTextSync(editor, value, onValueChange)
  return { editor, focusEnd, appendText }
}

/**
 * Returns null until the page is painted and the editor is created. The editor then takes over the focus from the
 * `textarea`.
 */
function useEditorAfterFirstPaint({ textarea, placeholder, labelId, helpId }: ComposerEditorOptions) {
  const [editor, setEditor] = useState<ComposerBlockNoteEditor | null>(null)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const frame = requestAnimationFrame(() => {
      timer = setTimeout(() => {
        const newEditor = createEditor(placeholder, labelId, helpId)
        const hadFocus = textarea.current !== null && textarea.current === document.activeElement
        flushSync(() => setEditor(newEditor)) // render immediately, so that no keystroke is lost
        if (hadFocus) focusEndOfText(newEditor)
      })
    })
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      setEditor(null)
    }
  }, [placeholder, labelId, helpId, textarea])
  return editor
}

function createEditor(placeholder: string, labelId: string, helpId: string): ComposerBlockNoteEditor {
  return BlockNoteEditor.create({
    schema: composerEditorSchema,
    trailingBlock: false,
    placeholders: { default: placeholder, emptyDocument: placeholder },
    domAttributes: { editor: { 'aria-labelledby': labelId, 'aria-describedby': helpId } },
    animations: false,
    extensions: [
      PasteLongWordsExtension(),
      EscapeInDialogExtension(),
      SpaceAfterMentionExtension(),
      TypedListsExtension,
      TypedBulletsExtension,
      PasteFromIndentedExtension(),
    ],
    _tiptapOptions: linkPasteRulesOnly,
    pasteHandler: pasteIntoMessage,
  })
}

interface PasteContext {
  event: ClipboardEvent
  editor: ComposerBlockNoteEditor
  defaultPasteHandler: (options: {
    plainTextAsMarkdown: boolean
    prioritizeMarkdownOverHTML: boolean
  }) => boolean | undefined
}

function pasteIntoMessage({ event, editor, defaultPasteHandler }: PasteContext): boolean | undefined {
  const data = event.clipboardData
  const text = data?.getData('text/plain') ?? ''
  // Ignore the HTML of text that was copied from BlockNote or a code editor. The clipboard also contains such text in
  // the editor's own format, which BlockNote's default handler can read.
  const hasEditorFormat = data?.types.some((type) => /^(blocknote|vscode)/.test(type))
  const html = hasEditorFormat ? '' : data?.getData('text/html')
  return pasteWithOuterWhitespace(editor, text, () => {
    if (html) {
      editor.pasteHTML(prepareCopiedHtml(html, { isMessage: true }))
      return true
    }
    // Don't read plain text as Markdown. It would lose everything in angle brackets.
    return defaultPasteHandler({ plainTextAsMarkdown: false, prioritizeMarkdownOverHTML: false })
  })
}

interface TextSync {
  /**
   * The texts that were passed to `onValueChange`, oldest first. The editor shows the last one. The parent component
   * may pass an older text back as `value` a moment later. Such an outdated text must not replace what the user has
   * typed since.
   */
  reportedTexts: string[]
  /** Whether the program is replacing the text of the editor. Such a change isn't reported to the parent. */
  isReplacingText: boolean
}

/** Synchronises the text of the editor with `value`, which the parent component stores. */
function useTextSync(editor: ComposerBlockNoteEditor | null, value: string, onValueChange: (text: string) => void) {
  const sync = useRef<TextSync>({ reportedTexts: [], isReplacingText: false })
  useChangeReports(editor, sync, onValueChange)
  useLayoutEffect(() => {
    if (editor) showValue(editor, sync.current, value)
  }, [editor, value])

  // A new editor starts empty, so forget the texts of the previous one.
  useLayoutEffect(
    () => () => {
      sync.current.reportedTexts = []
    },
    [editor],
  )
}

/** Reports the text to the parent component whenever the user has changed it. */
function useChangeReports(
  editor: ComposerBlockNoteEditor | null,
  sync: RefObject<TextSync>,
  onValueChange: (text: string) => void,
) {
  const reportChange = useEffectEvent(() => {
    const { reportedTexts, isReplacingText } = sync.current
    if (!editor || isReplacingText) return
    const text = readComposerMarkdown(editor)
    if (text === reportedTexts.at(-1)) return
    reportedTexts.push(text)
    onValueChange(text)
  })
  useEffect(() => editor?.onChange(() => reportChange()), [editor])
}

/**
 * Shows the value in the editor. Does nothing if the value is a text that the editor itself has reported to the parent
 * component.
 */
function showValue(editor: ComposerBlockNoteEditor, sync: TextSync, value: string): void {
  const reportedIndex = sync.reportedTexts.indexOf(value)
  const isReportedText = reportedIndex >= 0
  if (isReportedText) {
    sync.reportedTexts.splice(0, reportedIndex) // the parent has replaced the older texts
    return
  }
  const shownText = sync.reportedTexts.at(-1) ?? ''
  const addedText = findAddedPrefix(shownText, value)
  if (addedText) {
    prependMarkdown(editor, addedText)
    return
  }
  sync.isReplacingText = true
  setComposerMarkdown(editor, value)
  sync.isReplacingText = false
  sync.reportedTexts = [value]
}

/**
 * Returns what was added at the start of the text. Returns an empty string if lines were added, or if anything else has
 * changed.
 */
function findAddedPrefix(oldText: string, newText: string): string {
  if (!oldText || !newText.endsWith(oldText)) return ''
  const addedText = newText.slice(0, -oldText.length)
  const isOneLine = !addedText.includes('\n')
  return isOneLine ? addedText : ''
}

function focusEndOfText(editor: ComposerBlockNoteEditor): void {
  const lastBlock = [...walkBlocks(editor.document)].at(-1)
  if (lastBlock?.id) editor.setTextCursorPosition(lastBlock.id, 'end')
  editor.focus()
}
