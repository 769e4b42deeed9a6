import { CircleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { EntrySchedulingStatus } from '#shared/analysis.ts'
import { useRetryEntryAnalysis } from '../data/analysis.ts'
import { Button } from '../ui/button.tsx'
import { Spinner } from '../ui/spinner.tsx'

export interface EntryAnalysisStatusProps {
  entryId: string | undefined
  isFinished: boolean
  isEntryLoading: boolean
  isEntryError: boolean
  scheduling: EntrySchedulingStatus | null | undefined
  isSchedulingError: boolean
  canFinish?: boolean
  isActionPending?: boolean
  onFinish: () => void
  onEdit: () => void
  onReloadEntry: () => void
  onReloadStatus: () => void
  titleId?: string
}

/** The state of the day's analysis, with buttons for what the user can do about it. */
export function EntryAnalysisStatus(props: EntryAnalysisStatusProps) {
  const { entryId, isFinished, isEntryLoading, isEntryError, scheduling, isSchedulingError } = props
  const { isActionPending = false, titleId = 'entry-analysis-status-title' } = props
  const retry = useRetryEntryAnalysis()

  const kind = isFinished ? scheduling?.kind : undefined
  const isStatusLoading = isEntryLoading || (isFinished && !scheduling && !isSchedulingError)
  const isBusy = kind === 'running' || kind === 'queued' || retry.isPending || isActionPending
  const hasProblem = kind === 'failed' || isEntryError || isSchedulingError

  return (
    <section aria-labelledby={titleId}>
      <h2 id={titleId} className="pb-1 text-note font-medium text-ink-faint">
        Analysis status
      </h2>
      <p role="status" aria-live="polite" className="flex min-h-6 items-center gap-2 text-ink">
        {isStatusLoading || isBusy ? (
          <Spinner role="presentation" aria-hidden />
        ) : (
          hasProblem && <CircleAlert className="size-4 text-danger" />
        )}
        {statusText(props)}
      </p>
      <div className="mt-2 flex flex-wrap gap-1.5 empty:hidden">
        <StatusActions {...props} isRetrying={retry.isPending} onRetry={() => entryId && retry.mutate(entryId)} />
      </div>
      {retry.error && kind === 'failed' && (
        <p role="alert" className="mt-2 text-label text-danger">
          {retry.error.message || 'Couldn’t retry analysis.'}
        </p>
      )}
    </section>
  )
}

function statusText(props: EntryAnalysisStatusProps): string {
  const { isFinished, isEntryLoading, isEntryError, scheduling, isSchedulingError } = props
  if (isEntryLoading) return 'Loading entry…'
  if (isEntryError) return 'Entry unavailable'
  if (!isFinished) return 'Draft'
  if (isSchedulingError) return 'Status unavailable'
  if (!scheduling) return 'Loading status…'
  if (scheduling.kind === 'done') return 'Analysis complete'
  if (scheduling.kind === 'failed') return 'Analysis failed'
  if (scheduling.kind === 'unavailable') {
    return scheduling.reason === 'offline' ? 'Waiting for connection' : 'Analysis paused'
  }
  return 'Analysing…'
}

function StatusActions(props: EntryAnalysisStatusProps & { isRetrying: boolean; onRetry: () => void }): ReactNode {
  const { entryId, isFinished, isEntryLoading, isEntryError, scheduling, isSchedulingError } = props
  const { canFinish = false, isActionPending = false, isRetrying, onRetry } = props
  const action = (label: string, onClick: () => void, disabled = false) => (
    <Button key={label} variant="secondary" size="sm" disabled={disabled} onClick={onClick}>
      {label}
    </Button>
  )

  if (isEntryError) return action('Reload entry', props.onReloadEntry)
  if (isFinished && isSchedulingError) return action('Reload status', props.onReloadStatus)
  if (isEntryLoading) return null
  if (!isFinished) {
    return action(isActionPending ? 'Finishing…' : 'Finish entry', props.onFinish, !canFinish || isActionPending)
  }
  if (scheduling?.kind === 'failed') {
    const isDisabled = isRetrying || isActionPending
    return [
      action(isRetrying ? 'Retrying…' : 'Retry analysis', onRetry, !entryId || isDisabled),
      action('Edit entry', props.onEdit, isDisabled),
    ]
  }
  if (!scheduling || scheduling.kind === 'running') return null
  return action(isActionPending ? 'Reopening…' : 'Edit entry', props.onEdit, isActionPending)
}
