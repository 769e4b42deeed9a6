/**
 * The editor of one composer. A plain field stands in its place until the screen is painted, since making the editor takes
 * longer than a frame; what is typed there goes on in the editor.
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
import { putInFront, readComposerMarkdown, setComposerMarkdown } from './composer-markdown.ts'
import { type ComposerKitEditor, composerEditorSchema } from './composer-schema.ts'
import { GapBehindSourceExtension } from './gap-behind-source.ts'

interface ComposerEditorOptions {
  plainField: RefObject<HTMLTextAreaElement | null>
  /** The message as Markdown. */
  value: string
  onValueChange: (text: string) => void
  placeholder: string
  labelId: string
  helpId: string
}

export function useComposerEditor(options: ComposerEditorOptions) {
  const { plainField, value, onValueChange, placeholder, labelId, helpId } = options
  const [editor, setEditor] = useState<ComposerKitEditor | null>(null)

  const focusEnd = useCallback(() => {
    if (editor) focusEndOf(editor)
    else plainField.current?.focus()
  }, [editor, plainField])

  const typeAtEnd = useCallback(
    (text: string) => {
      focusEnd()
      // The editor would notice what is typed into the page a moment later, when it may be gone.
      if (editor) editor.insertInlineContent(text, { updateSelection: true })
      else document.execCommand('insertText', false, text)
    },
    [editor, focusEnd],
  )

  // The browser puts the cursor in front of a message that was begun before.
  useLayoutEffect(() => {
    const field = plainField.current
    field?.setSelectionRange(field.value.length, field.value.length)
  }, [plainField])

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const frame = requestAnimationFrame(() => {
      timer = setTimeout(() => {
        const editor = createEditor(placeholder, labelId, helpId)
        const hadFocus = plainField.current !== null && plainField.current === document.activeElement
        flushSync(() => setEditor(editor)) // no letter falls in between
        if (hadFocus) focusEndOf(editor)
      })
    })
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      setEditor(null)
    }
  }, [placeholder, labelId, helpId, plainField])

  useShownText(editor, value, onValueChange)
  return { editor, focusEnd, typeAtEnd }
}

function createEditor(placeholder: string, labelId: string, helpId: string): ComposerKitEditor {
  return BlockNoteEditor.create({
    schema: composerEditorSchema,
    trailingBlock: false,
    placeholders: { default: placeholder, emptyDocument: placeholder },
    domAttributes: { editor: { 'aria-labelledby': labelId, 'aria-describedby': helpId } },
    animations: false,
    extensions: [
      PasteLongWordsExtension(),
      EscapeInDialogExtension(),
      GapBehindSourceExtension(),
      TypedListsExtension,
      TypedBulletsExtension,
      PasteFromIndentedExtension(),
    ],
    _tiptapOptions: linkPasteRulesOnly,
    pasteHandler({ event: { clipboardData: data }, editor, defaultPasteHandler }) {
      // Copies of an editor, or of a program for writing code, have a format of their own that the kit prefers.
      const hasOwnFormat = data?.types.some((type) => /^(blocknote|vscode)/.test(type))
      const page = hasOwnFormat ? '' : data?.getData('text/html')
      return pasteWithOuterWhitespace(editor, data?.getData('text/plain') ?? '', () => {
        // Plain text stays as it is: read as Markdown, it would lose what it has in angle brackets.
        if (!page) return defaultPasteHandler({ plainTextAsMarkdown: false, prioritizeMarkdownOverHTML: false })
        editor.pasteHTML(prepareCopiedHtml(page, { isMessage: true }))
        return true
      })
    },
  })
}

/** Keeps the text of the owner and that of the editor the same, whichever of them changes. */
function useShownText(editor: ComposerKitEditor | null, value: string, onValueChange: (text: string) => void) {
  /**
   * What the editor shows, behind what it showed before and the owner has not handed back yet. An owner may take a moment
   * for that, in which one types on.
   */
  const told = useRef<string[]>([])
  const isLoading = useRef(false)

  const tell = useEffectEvent(() => {
    if (!editor || isLoading.current) return
    const text = readComposerMarkdown(editor)
    if (text === told.current.at(-1)) return
    told.current.push(text)
    onValueChange(text)
  })
  useEffect(() => editor?.onChange(() => tell()), [editor])

  useLayoutEffect(() => {
    if (!editor) return
    const index = told.current.indexOf(value)
    if (index >= 0) {
      told.current.splice(0, index)
      return
    }
    const shown = told.current.at(-1)
    const prefix = shown && value.endsWith(shown) ? value.slice(0, -shown.length) : ''
    if (prefix && !prefix.includes('\n')) return putInFront(editor, prefix)
    isLoading.current = true
    setComposerMarkdown(editor, value)
    isLoading.current = false
    told.current = [value]
  }, [editor, value])

  // Another editor begins with nothing.
  useLayoutEffect(
    () => () => {
      told.current = []
    },
    [editor],
  )
}

function focusEndOf(editor: ComposerKitEditor): void {
  const last = [...walkBlocks(editor.document)].at(-1)
  if (last?.id) editor.setTextCursorPosition(last.id, 'end')
  editor.focus()
}
