/** The menus that open when the user types "/" or ":". */

import {
  FilePanelExtension,
  filterSuggestionItems,
  getDefaultSlashMenuItems,
  SuggestionMenu,
} from '@blocknote/core/extensions'
import {
  type DefaultReactSuggestionItem,
  GridSuggestionMenuController,
  getDefaultReactEmojiPickerItems,
  SuggestionMenuController,
} from '@blocknote/react'
import type { Transaction } from '@tiptap/pm/state'
import { type KeyboardEvent, useCallback } from 'react'
import { slashItemIcons } from './controls/icons.tsx'
import { insertTextlessBlocks, moveCursorAfterBlock } from './corrections/textless-blocks.ts'
import { type JournalBlockNoteEditor, useJournalBlockNoteEditor } from './schema.ts'

export function SlashMenu() {
  const editor = useJournalBlockNoteEditor()
  const getItems = useCallback(
    async (query: string) => {
      if (!query.startsWith(' ')) return filterSuggestionItems(getSlashMenuItems(editor), query)
      // After a space, as in "2 / 3", the user isn't looking for a block.
      editor.getExtension(SuggestionMenu)?.closeMenu()
      return []
    },
    [editor],
  )
  return <SuggestionMenuController triggerCharacter="/" shouldOpen={canInsertBlock} getItems={getItems} />
}

/** Suggests emoji when the user types ":" and a name, such as ":smile". */
export function EmojiMenu() {
  const editor = useJournalBlockNoteEditor()
  const getItems = useCallback(
    async (query: string) => {
      if (!/\s/.test(query)) return getDefaultReactEmojiPickerItems(editor, query)
      // Text with a space isn't the name of an emoji. The user has typed something like ":D " or "Dinner :fish and
      // rice".
      editor.getExtension(SuggestionMenu)?.closeMenu()
      return []
    },
    [editor],
  )
  return (
    <GridSuggestionMenuController
      triggerCharacter=":"
      columns={10}
      minQueryLength={2}
      shouldOpen={isAtWordStart}
      getItems={getItems}
    />
  )
}

/**
 * If the open menu has no suggestions, closes it and passes the pressed key on to the text. Otherwise Enter wouldn't
 * work after a line such as "yes / no" or ":-)".
 */
export function closeEmptyMenuAndForwardKey(editor: JournalBlockNoteEditor, event: KeyboardEvent): void {
  const menu = editor.getExtension(SuggestionMenu)
  const isMenuKey = MENU_KEYS.includes(event.key) && !event.nativeEvent.isComposing
  if (!isMenuKey || !menu?.shown()) return
  const hasSuggestions = document.querySelector('[data-slot=editor-menu] [role=option]') !== null
  if (hasSuggestions) return
  menu.closeMenu()
  forwardKeyToText(editor, event)
}

/**
 * Lets only ProseMirror handle the key. The closed menu still has a listener on the text, so stop the event before it
 * gets there.
 */
function forwardKeyToText({ prosemirrorView: view }: JournalBlockNoteEditor, event: KeyboardEvent): void {
  event.stopPropagation()
  const isHandled = view.someProp('handleKeyDown', (handle) => handle(view, event.nativeEvent))
  if (isHandled) event.preventDefault()
}

const MENU_KEYS = ['Enter', 'ArrowUp', 'ArrowDown', 'PageUp', 'PageDown']

/**
 * Whether the user can insert a block at the cursor. A table can't contain other blocks, and within a word, "/" is
 * ordinary text.
 */
function canInsertBlock(transaction: Transaction): boolean {
  const isInTable = transaction.selection.$from.parent.type.isInGroup('tableContent')
  return !isInTable && isAtWordStart(transaction)
}

/** Whether the cursor is at the start of a word. Within a word, as in "and/or" or "9:15", no menu should open. */
function isAtWordStart({ selection: { $from: cursor } }: Transaction): boolean {
  const textBeforeCursor = cursor.parent.textBetween(0, cursor.parentOffset, undefined, '\n')
  return textBeforeCursor === '' || /[ \u00a0]$/.test(textBeforeCursor)
}

function getSlashMenuItems(editor: JournalBlockNoteEditor): DefaultReactSuggestionItem[] {
  const { toggle_heading, toggle_heading_2, toggle_heading_3 } = editor.dictionary.slash_menu
  const excludedTitles = [toggle_heading, toggle_heading_2, toggle_heading_3].map(({ title }) => title)
  const undoableActions = createDividerAndImageActions(editor)
  return getDefaultSlashMenuItems(editor)
    .filter(({ title }) => !excludedTitles.includes(title))
    .map(({ key, ...item }) => {
      const Icon = slashItemIcons[key]
      return { ...item, ...(Icon && { icon: <Icon aria-hidden /> }), ...undoableActions[key] }
    })
}

type SlashMenuActions = Partial<Record<string, { onItemClick: () => void }>>

/**
 * Returns the slash menu's actions that insert a divider or an image. BlockNote's own actions for this would break the
 * undo history.
 */
function createDividerAndImageActions(editor: JournalBlockNoteEditor): SlashMenuActions {
  const insertBlock = (type: 'image' | 'divider') => {
    const [id] = insertTextlessBlocks(editor, [{ type }]).ids
    if (id) moveCursorAfterBlock(editor, id)
    return id
  }
  const insertImage = () => {
    const id = insertBlock('image')
    if (id) editor.getExtension(FilePanelExtension)?.showMenu(id)
  }
  return { divider: { onItemClick: () => insertBlock('divider') }, image: { onItemClick: insertImage } }
}
