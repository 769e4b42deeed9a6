import { CircleAlert, NotebookText, Search } from 'lucide-react'
import type { SearchState } from '../../data/search.ts'
import { Button } from '../../ui/button.tsx'
import { Empty, EmptyAction, EmptyDescription, EmptyMedia, EmptyTitle } from '../../ui/empty.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import type { SearchTypeTab } from './search-dialog.tsx'

interface SearchStatusProps {
  search: SearchState
  tab: SearchTypeTab
  isLoading: boolean
  hasFailed: boolean
  onRetry: () => void
  onClear: () => void
}

/** Shown while there are no results: a loading message, an error, or an explanation. */
export function SearchStatus({ search, isLoading, ...props }: SearchStatusProps) {
  return (
    <div role="status" className="grid flex-1 place-items-center pb-6">
      {isLoading ? (
        <p className="flex items-center gap-3 text-ink-soft appear-late">
          <Spinner role="presentation" aria-hidden />
          {search.hasInput ? 'Searching your journal…' : 'Loading recent items…'}
        </p>
      ) : (
        <StatusMessage search={search} {...props} />
      )}
    </div>
  )
}

type MessageProps = Omit<SearchStatusProps, 'isLoading'>

function StatusMessage(props: MessageProps) {
  const { icon: Icon, title, text, action } = chooseStatusMessage(props)
  return (
    <Empty>
      <EmptyMedia variant="icon">
        <Icon />
      </EmptyMedia>
      <EmptyTitle>{title}</EmptyTitle>
      <EmptyDescription>{text}</EmptyDescription>
      {action && (
        <EmptyAction>
          <Button variant="outline" onClick={action.run}>
            {action.label}
          </Button>
        </EmptyAction>
      )}
    </Empty>
  )
}

function chooseStatusMessage({ search, tab, hasFailed, onRetry, onClear }: MessageProps) {
  if (search.isTooShortQuery)
    return { icon: Search, title: 'Keep typing', text: 'Enter at least two characters to search.' }
  if (hasFailed) {
    return {
      icon: CircleAlert,
      title: 'Couldn’t load your journal',
      text: 'Please try again in a moment.',
      action: { label: 'Try again', run: onRetry },
    }
  }
  if (search.hasInput) {
    return {
      icon: Search,
      title: 'No results found',
      text: 'Try a different word or choose another type above.',
      action: { label: 'Clear search', run: onClear },
    }
  }
  const kinds = tab.kind ? `recent ${tab.label.toLowerCase()}` : 'entries, moments, threads, and chats'
  return { icon: NotebookText, title: 'Your journal starts here', text: `Your ${kinds} will appear here.` }
}
