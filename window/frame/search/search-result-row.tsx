import { memo } from 'react'
import { sourceKindIcons, sourceKindLabels } from '../../chat/source-links.tsx'
import { cn } from '../../ui/cn.ts'
import { CommandItem } from '../../ui/command.tsx'
import { HighlightedText } from '../../ui/highlighted-text.tsx'
import { formatDateLabel, type SearchResultItem } from './search-result-item.ts'

interface SearchResultRowProps {
  item: SearchResultItem
  query: string
  /** Whether to show an icon for the kind of the result, such as a moment or a thread. */
  showIcon: boolean
  onOpen: (item: SearchResultItem) => void
}

export const searchResultKey = ({ kind, id }: SearchResultItem) => `${kind}:${id}`

/**
 * Class names of highlighted words. Their yellow background is widened by a shadow, because padding would move the
 * letters.
 */
const highlightClassName = 'rounded-mark bg-mark-yellow text-ink shadow-[0_0_0_1px_var(--color-mark-yellow)]'

/** Memoised, so that the rows don't render again when more results are loaded or another row is selected. */
export const SearchResultRow = memo(function SearchResultRow({ item, query, showIcon, onOpen }: SearchResultRowProps) {
  const { kind, title, date, excerpt } = item
  const Icon = sourceKindIcons[kind]
  const day = kind === 'moment' ? formatDateLabel(date) : null
  // Excerpts of entries and moments have the same font as the journal.
  const isWritten = kind === 'entry' || kind === 'moment'
  return (
    <CommandItem
      value={searchResultKey(item)}
      onSelect={() => onOpen(item)}
      aria-label={[title, sourceKindLabels[kind], day].filter(Boolean).join(', ')}
      className={cn(
        'relative grid items-baseline gap-x-3 gap-y-0 px-3 py-2',
        'data-[selected=true]:before:absolute data-[selected=true]:before:inset-y-2.5 data-[selected=true]:before:left-0 data-[selected=true]:before:w-0.5 data-[selected=true]:before:rounded-full data-[selected=true]:before:bg-pen',
        showIcon ? 'grid-cols-[1rem_minmax(0,1fr)_auto]' : 'grid-cols-[minmax(0,1fr)_auto]',
      )}
    >
      {showIcon && <Icon className="translate-y-[3px]" />}
      <bdi className="truncate font-medium">
        <HighlightedText text={title} query={query} className={highlightClassName} />
      </bdi>
      {day ? (
        <time dateTime={date} title={day} className="text-note text-ink-faint tabular-nums">
          {formatDateLabel(date, 'MMM d, yyyy')}
        </time>
      ) : (
        <span />
      )}
      {excerpt && (
        <bdi
          className={cn(
            'col-span-2 truncate text-ink-soft',
            showIcon && 'col-start-2',
            isWritten && 'font-book text-[0.90625rem] leading-5',
          )}
        >
          <HighlightedText text={excerpt} query={query} className={highlightClassName} />
        </bdi>
      )}
    </CommandItem>
  )
})
