import { FilePanelExtension, filterSuggestionItems, getDefaultSlashMenuItems } from '@blocknote/core/extensions'
import { type DefaultReactSuggestionItem, SuggestionMenuController } from '@blocknote/react'
import type { Transaction } from '@tiptap/pm/state'
import { useCallback } from 'react'
import { slashItemIcons } from './controls/icons.tsx'
import { type JournalKitEditor, useJournalKitEditor } from './schema.ts'
import { placeTextlessBlocks, writeOnAfter } from './textless-blocks.ts'

export function SlashMenu() {
  const editor = useJournalKitEditor()
  const getItems = useCallback(async (query: string) => filterSuggestionItems(listItems(editor), query), [editor])
  return <SuggestionMenuController triggerCharacter="/" shouldOpen={startsWord} getItems={getItems} />
}

/** Inside a word, as in "and/or", a slash is only a slash. In a table there is no place for another block. */
function startsWord({ selection: { $from } }: Transaction): boolean {
  if ($from.parent.type.isInGroup('tableContent')) return false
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
