/** The menus that a character opens while one writes. */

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
import { placeTextlessBlocks, writeOnAfter } from './corrections/textless-blocks.ts'
import { type JournalKitEditor, useJournalKitEditor } from './schema.ts'

export function SlashMenu() {
  const editor = useJournalKitEditor()
  const getItems = useCallback(
    async (query: string) => {
      if (!query.startsWith(' ')) return filterSuggestionItems(listItems(editor), query)
      // "2 / 3" asks for no heading.
      editor.getExtension(SuggestionMenu)?.closeMenu()
      return []
    },
    [editor],
  )
  return <SuggestionMenuController triggerCharacter="/" shouldOpen={canTakeBlock} getItems={getItems} />
}

/** For a face as in ":smile". */
export function EmojiMenu() {
  const editor = useJournalKitEditor()
  const getItems = useCallback(
    async (query: string) => {
      if (!/\s/.test(query)) return getDefaultReactEmojiPickerItems(editor, query)
      // ":D" is a face already, and the words in "Dinner :fish and rice" look for none.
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
      shouldOpen={startsWord}
      getItems={getItems}
    />
  )
}

/**
 * As long as a menu offers nothing, the keys that choose in it are those of the text again. Otherwise the line that ends in
 * "yes / no" or ":-)" could not be ended.
 */
export function leaveEmptyMenu(editor: JournalKitEditor, event: KeyboardEvent): void {
  const menu = editor.getExtension(SuggestionMenu)
  const isChoosing = /^(Enter|ArrowUp|ArrowDown|PageUp|PageDown)$/.test(event.key) && !event.nativeEvent.isComposing
  if (!isChoosing || !menu?.shown() || document.querySelector('[data-slot=editor-menu] [role=option]')) return
  menu.closeMenu()
  // The menu still listens at the text itself, so the key must not get there.
  event.stopPropagation()
  const view = editor.prosemirrorView
  if (view.someProp('handleKeyDown', (handle) => handle(view, event.nativeEvent))) event.preventDefault()
}

/** In a table there is no place for another block. */
const canTakeBlock = (step: Transaction) =>
  !step.selection.$from.parent.type.isInGroup('tableContent') && startsWord(step)

/** Inside a word, as in "and/or" or "9:15", the character is only itself. */
function startsWord({ selection: { $from } }: Transaction): boolean {
  const before = $from.parent.textBetween(0, $from.parentOffset, undefined, '\n')
  return before === '' || /[ \u00a0]$/.test(before)
}

function listItems(editor: JournalKitEditor): DefaultReactSuggestionItem[] {
  const { toggle_heading, toggle_heading_2, toggle_heading_3 } = editor.dictionary.slash_menu
  const leftOut = [toggle_heading, toggle_heading_2, toggle_heading_3].map(({ title }) => title)
  return getDefaultSlashMenuItems(editor)
    .filter(({ title }) => !leftOut.includes(title))
    .map(({ key, ...item }) => {
      const Icon = slashItemIcons[key]
      return { ...item, ...(Icon && { icon: <Icon aria-hidden /> }), ...ownActions(editor)[key] }
    })
}

/** In place of the editor kit's, after which nothing could be undone any more. */
function ownActions(editor: JournalKitEditor): Partial<Record<string, { onItemClick: () => void }>> {
  const place = (type: 'image' | 'divider') => {
    const [id] = placeTextlessBlocks(editor, [{ type }]).ids
    if (id) writeOnAfter(editor, id)
    return id
  }
  return {
    divider: { onItemClick: () => place('divider') },
    image: {
      onItemClick() {
        const id = place('image')
        if (id) editor.getExtension(FilePanelExtension)?.showMenu(id)
      },
    },
  }
}
