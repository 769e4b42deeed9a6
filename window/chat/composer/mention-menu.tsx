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
import { useComposerKitEditor } from './composer-schema.ts'
import { type MentionResult, type MentionSuggestion, searchMentionSources } from './mention-search.ts'
import { REFLECTION_MENTION } from './reflection-mention.tsx'

const TRIGGER = '@'

interface MentionMenuProps {
  reflectionId: string | undefined
  contextEntryDate: DayKey | undefined
  /** Hears what the menu shows, and of nothing once that is out of date. */
  onShown: (suggestions: MentionSuggestion[]) => void
}

/** While it is there, "@" offers the journal's items. */
export function MentionMenu({ reflectionId, contextEntryDate, onShown }: MentionMenuProps) {
  const editor = useComposerKitEditor()
  const menu = editor.getExtension(SuggestionMenu)

  useEffect(
    () => () => {
      menu?.removeSuggestionMenu(TRIGGER)
      if (menu?.shown()) menu.closeMenu()
      onShown([])
    },
    [menu, onShown],
  )

  // One search at a time, and then only for what is typed by now: some read the text of all days.
  const running = useRef<Promise<unknown>>(undefined)
  const getItems = useCallback(
    async (query: string) => {
      const isCurrent = () => menu?.store.state?.query === query
      await running.current
      if (!isCurrent()) return []
      const search = searchMentionSources(query, reflectionId, contextEntryDate)
      running.current = search
      const suggestions = await search
      if (isCurrent()) onShown(suggestions)
      return suggestions
    },
    [menu, reflectionId, contextEntryDate, onShown],
  )
  const shouldOpen = useCallback((change: Transaction) => !menu?.shown() && startsWord(change), [menu])

  return (
    <SuggestionMenuController
      triggerCharacter={TRIGGER}
      shouldOpen={shouldOpen}
      getItems={getItems}
      floatingUIOptions={besideLine}
      suggestionMenuComponent={MentionSuggestionList}
      onItemClick={(item: MentionSuggestion) => {
        if (!('result' in item)) return
        const { href, title } = item.result
        editor.insertInlineContent([{ type: REFLECTION_MENTION, props: { href, title } }], { updateSelection: true })
      }}
    />
  )
}

const GAP = 10
/** Of the longest list. */
const MAX_HEIGHT = 320

/** Below the line if any list has room there, so that it never changes sides while one types, and never wider than the message. */
const besideLine: FloatingUIOptions = {
  useFloatingOptions: {
    middleware: [
      {
        name: 'besideLine',
        fn({ x, y, rects, elements: { reference, floating } }) {
          const line = reference.getBoundingClientRect()
          const above = line.top - 2 * GAP
          const below = window.innerHeight - line.bottom - 2 * GAP
          const isBelow = below >= Math.min(above, MAX_HEIGHT)
          floating.style.maxHeight = `${isBelow ? below : above}px`
          const width = floating.offsetParent?.clientWidth ?? 0
          return {
            x: Math.max(Math.min(x, width - rects.floating.width), 0),
            y: isBelow ? y + GAP : rects.reference.y - rects.floating.height - GAP,
          }
        },
      },
    ],
  },
}

/** Inside a word, as in an address, "@" is only a sign. */
function startsWord({ selection: { $from } }: Transaction): boolean {
  const leaf = ({ type }: Node) => (type.name === 'hardBreak' ? '\n' : '\ufffc')
  const before = $from.parent.textBetween(0, $from.parentOffset, undefined, leaf)
  return /(^|[\s([{])$/.test(before)
}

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
              label={nameOf(item.result)}
              isSelected={index === selectedIndex}
              onClick={() => onItemClick?.(item)}
              className="grid grid-cols-[1rem_minmax(0,1fr)_auto] items-baseline gap-x-2.5 rounded-control px-2.5 py-1.5 hover:bg-hover aria-selected:bg-hover group-has-[[role=option]:hover]/sources:not-hover:bg-transparent"
            >
              <Source {...item.result} query={item.query} />
            </EditorSuggestionOption>
          ) : (
            <EditorMenuStatus key="status">{item.status}</EditorMenuStatus>
          ),
        )}
    </EditorMenuPanel>
  )
}

const nameOf = ({ title, kind, isDraft, dateLabel, excerpt }: MentionResult) =>
  [title, sourceKindLabels[kind], isDraft ? 'Draft' : dateLabel, excerpt].filter(Boolean).join(', ')

function Source({ kind, title, date, dateLabel, isDraft, excerpt, query }: MentionResult & { query: string }) {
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
