import { SuggestionMenu } from '@blocknote/core/extensions'
import { type FloatingUIOptions, SuggestionMenuController, type SuggestionMenuProps } from '@blocknote/react'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { useCallback, useEffect, useRef } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import {
  EditorMenuPanel,
  EditorMenuStatus,
  EditorSuggestionOption,
  suggestionItemId,
} from '../../editor/controls/suggestions.tsx'
import { cn } from '../../ui/cn.ts'
import { HighlightedText } from '../../ui/highlighted-text.tsx'
import { sourceKindIcons, sourceKindLabels } from '../source-links.tsx'
import { useComposerBlockNoteEditor } from './composer-schema.ts'
import { type MentionResult, type MentionSuggestion, searchMentionSources } from './mention-search.ts'
import { REFLECTION_MENTION } from './reflection-mention.tsx'

const TRIGGER = '@'

interface MentionMenuProps {
  reflectionId: string | undefined
  contextEntryDate: DayKey | undefined
  /** Called with the suggestions that the menu shows, and with an empty list when this component is removed. */
  onSuggestionsChange: (suggestions: MentionSuggestion[]) => void
}

/** The menu that opens when the user types "@". It suggests items of the journal to mention. */
export function MentionMenu({ reflectionId, contextEntryDate, onSuggestionsChange }: MentionMenuProps) {
  const editor = useComposerBlockNoteEditor()
  const menu = editor.getExtension(SuggestionMenu)

  useEffect(
    () => () => {
      menu?.removeSuggestionMenu(TRIGGER)
      if (menu?.shown()) menu.closeMenu()
      onSuggestionsChange([])
    },
    [menu, onSuggestionsChange],
  )

  // Run only one search at a time, since some read the text of all days. Skip queries that the user has already
  // changed.
  const runningSearch = useRef<Promise<unknown>>(undefined)
  const getItems = useCallback(
    async (query: string) => {
      const isCurrent = () => menu?.store.state?.query === query
      await runningSearch.current
      if (!isCurrent()) return []
      const search = searchMentionSources(query, reflectionId, contextEntryDate)
      runningSearch.current = search
      const suggestions = await search
      if (isCurrent()) onSuggestionsChange(suggestions)
      return suggestions
    },
    [menu, reflectionId, contextEntryDate, onSuggestionsChange],
  )
  const shouldOpen = useCallback((transaction: Transaction) => !menu?.shown() && isAtWordStart(transaction), [menu])

  return (
    <SuggestionMenuController
      triggerCharacter={TRIGGER}
      shouldOpen={shouldOpen}
      getItems={getItems}
      floatingUIOptions={menuPosition}
      suggestionMenuComponent={MentionSuggestionList}
      onItemClick={(item: MentionSuggestion) => {
        if (!('result' in item)) return
        const { href, title } = item.result
        editor.insertInlineContent([{ type: REFLECTION_MENTION, props: { href, title } }], { updateSelection: true })
      }}
    />
  )
}

/** Pixels between the menu and the line with the cursor, and between the menu and the edge of the window. */
const GAP = 10
/** The height of the longest list of suggestions, in pixels. */
const MAX_MENU_HEIGHT = 320

/**
 * Opens the menu below the line with the cursor if there is enough space for the longest possible list. The length of
 * the current list doesn't matter, so the menu doesn't jump to the other side of the line while the user types. The
 * menu never extends beyond the sides of the message.
 */
const menuPosition: FloatingUIOptions = {
  useFloatingOptions: {
    middleware: [
      {
        name: 'menuPosition',
        fn({ x, y, rects, elements: { reference, floating } }) {
          const line = reference.getBoundingClientRect()
          const spaceAbove = line.top - 2 * GAP
          const spaceBelow = window.innerHeight - line.bottom - 2 * GAP
          const isBelow = spaceBelow >= Math.min(spaceAbove, MAX_MENU_HEIGHT)
          floating.style.maxHeight = `${isBelow ? spaceBelow : spaceAbove}px`
          const messageWidth = floating.offsetParent?.clientWidth ?? 0
          const maxX = messageWidth - rects.floating.width
          const yAboveLine = rects.reference.y - rects.floating.height - GAP
          return { x: Math.max(Math.min(x, maxX), 0), y: isBelow ? y + GAP : yAboveLine }
        },
      },
    ],
  },
}

/**
 * Returns whether the cursor is at the start of a word. Within a word, as in an email address, "@" doesn't open the
 * menu.
 */
function isAtWordStart({ selection }: Transaction): boolean {
  const { parent: block, parentOffset: cursor } = selection.$from
  const getLeafText = ({ type }: Node) => (type.name === 'hardBreak' ? '\n' : MENTION_PLACEHOLDER)
  const textBeforeCursor = block.textBetween(0, cursor, undefined, getLeafText)
  const endsWithSpaceOrBracket = /[\s([{]$/.test(textBeforeCursor)
  return textBeforeCursor === '' || endsWithSpaceOrBracket
}

/**
 * The text before the cursor decides whether "@" opens the menu. In this text, each mention is replaced by this
 * character. It isn't a space, so an "@" directly after a mention doesn't open the menu.
 */
const MENTION_PLACEHOLDER = '\ufffc'

export function MentionSuggestionList({
  items,
  loadingState,
  selectedIndex,
  onItemClick,
}: SuggestionMenuProps<MentionSuggestion>) {
  const isLoaded = loadingState === 'loaded'
  return (
    <EditorMenuPanel label="Journal sources" busy={!isLoaded} className="group/sources max-w-[min(24rem,100cqw)]">
      {!isLoaded && <EditorMenuStatus>Searching…</EditorMenuStatus>}
      {isLoaded &&
        items.map((item, index) =>
          'result' in item ? (
            <EditorSuggestionOption
              key={item.result.href}
              id={suggestionItemId(index)}
              label={getAccessibleName(item.result)}
              isSelected={index === selectedIndex}
              onClick={() => onItemClick?.(item)}
              className="grid grid-cols-[1rem_minmax(0,1fr)_auto] items-baseline gap-x-2.5 rounded-control px-2.5 py-1.5 hover:bg-hover aria-selected:bg-hover group-has-[[role=option]:hover]/sources:not-hover:bg-transparent"
            >
              <MentionResultDetails {...item.result} query={item.query} />
            </EditorSuggestionOption>
          ) : (
            <EditorMenuStatus key="status">{item.status}</EditorMenuStatus>
          ),
        )}
    </EditorMenuPanel>
  )
}

const getAccessibleName = ({ title, kind, isDraft, dateLabel, excerpt }: MentionResult) =>
  [title, sourceKindLabels[kind], isDraft ? 'Draft' : dateLabel, excerpt].filter(Boolean).join(', ')

function MentionResultDetails({
  kind,
  title,
  date,
  dateLabel,
  isDraft,
  excerpt,
  query,
}: MentionResult & { query: string }) {
  const Icon = sourceKindIcons[kind]
  const hasDate = kind === 'moment' || kind === 'reflection'
  const highlight = { query, className: 'font-semibold text-ink' }
  return (
    <>
      <Icon aria-hidden className="translate-y-0.5 text-ink-faint" />
      <bdi className={cn('truncate text-ui text-ink', !hasDate && !isDraft && 'col-span-2')}>
        <HighlightedText text={title} {...highlight} />
      </bdi>
      {hasDate && dateLabel && (
        <time dateTime={date} className="text-note text-ink-faint tabular-nums">
          {dateLabel}
        </time>
      )}
      {isDraft && <span className="text-note text-ink-faint">Draft</span>}
      {excerpt && (
        <bdi className="col-span-2 col-start-2 truncate text-label text-ink-faint">
          <HighlightedText text={excerpt} {...highlight} />
        </bdi>
      )}
    </>
  )
}
