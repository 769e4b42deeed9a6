import { useMutation, useQueryClient } from '@tanstack/react-query'
import { Info } from 'lucide-react'
import type { ReactNode } from 'react'
import { analysisPauseReasons, useAnalysisActivityStatus } from '../../data/analysis.ts'
import { useSynthesisQueueState } from '../../data/chapters.ts'
import { queryKeys } from '../../data/query-keys.ts'
import { Button } from '../../ui/button.tsx'
import { Spinner } from '../../ui/spinner.tsx'

/** Shows that the journal is being analysed, or why the analysis is paused. */
export function AnalysisActivityCard() {
  const { data: activity } = useAnalysisActivityStatus()
  const { data: chapters } = useSynthesisQueueState()
  const pauseReason = activity?.pauseReason

  if (pauseReason) {
    return (
      <StatusCard icon={<Info className="mt-0.5 text-ink-faint" />} {...analysisPauseReasons[pauseReason]}>
        {pauseReason === 'service_unavailable' && <RetryButton />}
      </StatusCard>
    )
  }
  if (!activity?.isAnalyzing && chapters?.kind !== 'running') return null
  return (
    <StatusCard
      icon={<Spinner role="presentation" aria-hidden className="mt-0.5" />}
      title="Analyzing journal"
      text="Saved progress continues next time you open the app."
    />
  )
}

interface StatusCardProps {
  icon: ReactNode
  title: string
  text: string
  children?: ReactNode
}

function StatusCard({ icon, title, text, children }: StatusCardProps) {
  return (
    <div role="status" className="mt-2 flex gap-2.5 px-2.5 py-2">
      {icon}
      <div className="min-w-0">
        <p className="text-label font-medium text-ink">{title}</p>
        <p className="text-note text-ink-faint">{text}</p>
        {children}
      </div>
    </div>
  )
}

function RetryButton() {
  const cache = useQueryClient()
  const retry = useMutation({
    mutationFn: () => analysis.retryPending(),
    onSuccess: () => void cache.invalidateQueries({ queryKey: queryKeys.analysis.activityStatus() }),
  })
  return (
    <>
      <Button variant="secondary" size="xs" className="mt-2" disabled={retry.isPending} onClick={() => retry.mutate()}>
        {retry.isPending ? 'Retrying…' : 'Try again'}
      </Button>
      {retry.isError && (
        <p role="alert" className="mt-1.5 text-note text-danger">
          Couldn’t resume analysis. Please try again.
        </p>
      )}
    </>
  )
}
