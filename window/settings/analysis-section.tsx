/*
 * Shows two independent rows that bring older journal content up to date: one finishes old drafts,
 * the other analyzes entries again that an older memory system has processed. Each row first runs
 * its own check and offers its button only if that check finds something. The drafts row takes its
 * count and its action from a hook, while the analyses row keeps its own state and asks for
 * confirmation first.
 */
import { useEffect, useState } from 'react'
import { getErrorMessage } from '#shared/error-message.ts'
import { pluralize } from '#shared/pluralize.ts'
import { useStaleDraftsToast } from '../journal/stale-drafts-toast.tsx'
import { Button } from '../ui/button.tsx'
import { ConfirmationDialog } from './confirmation-dialog.tsx'
import { SettingsGroup, SettingsRow } from './settings-group.tsx'

export function AnalysisSection() {
  return (
    <SettingsGroup title="Memory analysis">
      <OlderDraftsItem />
      <OlderAnalysesItem />
    </SettingsGroup>
  )
}

/** Lets the user finish all older drafts at once, even after dismissing the reminder that offers the same. */
function OlderDraftsItem() {
  const drafts = useStaleDraftsToast()
  const { hasCompletedInitialCheck, refreshStaleDrafts, staleDraftCount: count, isFinishingDrafts } = drafts
  // Stays "loading" until the refresh started by this row has ended, so a count from before that
  // is not offered.
  const [checkStatus, setCheckStatus] = useState<'loading' | 'ready' | 'error'>('loading')

  useEffect(() => {
    // The effect runs again when this flag changes, so the refresh starts once the initial check
    // is done.
    if (!hasCompletedInitialCheck) return
    let isCurrent = true
    void refreshStaleDrafts().then((succeeded) => {
      if (isCurrent) setCheckStatus(succeeded ? 'ready' : 'error')
    })
    // Runs on unmount and before the effect repeats, so a late answer to an earlier refresh can't
    // set the status.
    return () => {
      isCurrent = false
    }
  }, [hasCompletedInitialCheck, refreshStaleDrafts])

  // The "ready" text follows the current count. When the count drops to 0, text and button change
  // without another check.
  const descriptions = {
    loading: 'Checking for older drafts…',
    error: 'Couldn’t check for older drafts.',
    ready:
      count > 0 ? 'Mark older drafts as finished to queue them for memory analysis.' : 'No older drafts to finish.',
  }
  return (
    <SettingsRow title="Older drafts" description={<span role="status">{descriptions[checkStatus]}</span>}>
      {checkStatus === 'ready' && count > 0 && (
        <Button variant="outline" disabled={isFinishingDrafts} onClick={() => void drafts.finishStaleDrafts()}>
          {isFinishingDrafts ? 'Finishing…' : `Finish ${count} ${pluralize(count, 'draft', 'drafts')}`}
        </Button>
      )}
    </SettingsRow>
  )
}

const CHECK_FAILED = "Orvale couldn't check older analyses right now."
const REBUILD_FAILED = "Orvale couldn't rebuild older analyses."

function OlderAnalysesItem() {
  // Null means that the count isn't known yet, and 0 that nothing is outdated. The button is
  // hidden for both, but the descriptions differ.
  const [count, setCount] = useState<number | null>(null)
  const [isRebuilding, setRebuilding] = useState(false)
  const [isConfirming, setConfirming] = useState(false)
  const [result, setResult] = useState<{ message: string; isError: boolean } | null>(null)

  useEffect(() => {
    let isCurrent = true
    analysis.getOutdatedCount().then(
      (outdated) => isCurrent && setCount(outdated.count),
      () => {
        if (!isCurrent) return
        setCount(0)
        setResult({ message: CHECK_FAILED, isError: true })
      },
    )
    return () => {
      isCurrent = false
    }
  }, [])

  // Runs after the user has confirmed. Success sets the count to 0, which removes the button; a
  // failure leaves the count, so the user can try again.
  const resetOutdatedAnalyses = async () => {
    setRebuilding(true)
    // Removes the message of an earlier attempt, which would otherwise stay during this one.
    setResult(null)
    try {
      const { success, resetCount, error } = await analysis.resetOutdated()
      // A failure reported in the result takes the same path as a rejected call, so both end in
      // the `catch` below.
      if (!success) throw new Error(error)
      setCount(0)
      const queued = pluralize(resetCount, '1 entry was queued', `${resetCount} entries were queued`)
      setResult({ message: `${queued} for fresh analysis.`, isError: false })
    } catch (error) {
      setResult({ message: getErrorMessage(error, REBUILD_FAILED), isError: true })
    } finally {
      // Runs after success and failure alike. The dialog closes in both cases, and the outcome is
      // shown in the row behind it.
      setRebuilding(false)
      setConfirming(false)
    }
  }

  return (
    <SettingsRow
      title="Older analyses"
      description={describeOutdatedCount(count)}
      message={result?.message}
      tone={result?.isError ? 'danger' : 'normal'}
    >
      {count !== null && count > 0 && (
        <Button variant="outline" disabled={isRebuilding} onClick={() => setConfirming(true)}>
          Re-analyze {count} {pluralize(count, 'entry', 'entries')}
        </Button>
      )}
      <ConfirmationDialog
        open={isConfirming}
        title="Re-analyze older entries?"
        description="Orvale will remove the existing Moments and related Threads created from these entries, then analyze the entries again in date order. This may take time."
        action="Re-analyze entries"
        busyAction="Preparing…"
        isBusy={isRebuilding}
        onConfirm={() => void resetOutdatedAnalyses()}
        onClose={() => setConfirming(false)}
      />
    </SettingsRow>
  )
}

/**
 * Tests null before 0, as only a real count may claim that everything is current. A count of 3
 * gives "3 entries were analyzed with an older memory system."
 */
function describeOutdatedCount(count: number | null): string {
  if (count === null) return 'Checking your analyzed entries…'
  if (count === 0) return 'All analyzed entries use the current memory system.'
  const entries = pluralize(count, 'entry was', 'entries were')
  return `${count} ${entries} analyzed with an older memory system. You can rebuild them with the current version.`
}
