/** Tools for testing the program. The main process only allows them in development. */

import { useCallback, useEffect, useState } from 'react'
import { getErrorMessage } from '#shared/error-message.ts'
import { pluralize } from '#shared/pluralize.ts'
import { Button } from '../ui/button.tsx'
import { Input } from '../ui/input.tsx'
import { ConfirmationDialog } from './confirmation-dialog.tsx'
import { SettingsGroup, SettingsRow } from './settings-group.tsx'

type Tool = 'seeding' | 'resetting' | 'finishing'

interface ToolProps {
  /** Only one tool can run at a time, because all of them change the same entries. */
  runningTool: Tool | null
  /** Calls `work` and shows the message that it returns, or the error that it throws. */
  runTool: (tool: Tool, work: () => Promise<string>, fallbackMessage: string) => Promise<void>
  results: Partial<Record<Tool, { message: string; isError: boolean }>>
}

export function DevelopmentSection() {
  const [runningTool, setRunningTool] = useState<Tool | null>(null)
  const [results, setResults] = useState<ToolProps['results']>({})
  const [analyzedCount, setAnalyzedCount] = useState<number | null>(null)

  const showResult = useCallback((tool: Tool, message: string, isError: boolean) => {
    setResults((previous) => ({ ...previous, [tool]: { message, isError } }))
  }, [])
  const runTool: ToolProps['runTool'] = async (tool, work, fallbackMessage) => {
    setRunningTool(tool)
    setResults((previous) => ({ ...previous, [tool]: undefined }))
    try {
      showResult(tool, await work(), false)
    } catch (error) {
      showResult(tool, getErrorMessage(error, fallbackMessage), true)
    }
    setRunningTool(null)
  }

  useEffect(() => {
    analysis.getAnalyzedEntryCount().then(
      ({ count }) => setAnalyzedCount(count),
      () => {
        setAnalyzedCount(0)
        showResult('resetting', "Orvale couldn't inspect analyzed entries right now.", true)
      },
    )
  }, [showResult])

  const tools = { runningTool, runTool, results }
  return (
    <>
      <SettingsGroup title="Demo journal">
        <SeedDemoEntries {...tools} onAnalyzedCount={setAnalyzedCount} />
      </SettingsGroup>
      <SettingsGroup title="AI testing">
        <ResetAnalyzedEntries {...tools} count={analyzedCount} onAnalyzedCount={setAnalyzedCount} />
      </SettingsGroup>
      <SettingsGroup title="Entry testing">
        <FinishOldestEntries {...tools} />
      </SettingsGroup>
    </>
  )
}

const toMessageProps = (result: ToolProps['results'][Tool]) => ({
  message: result?.message,
  tone: result?.isError ? ('danger' as const) : ('normal' as const),
})

function SeedDemoEntries({
  runningTool,
  runTool,
  results,
  onAnalyzedCount,
}: ToolProps & { onAnalyzedCount: (count: number) => void }) {
  const [isConfirming, setConfirming] = useState(false)
  const seed = async () => {
    await database.entries.loadDemo()
    analysis.getAnalyzedEntryCount().then(
      ({ count }) => onAnalyzedCount(count),
      () => {},
    )
    return 'Demo entries seeded as drafts.'
  }
  return (
    <SettingsRow
      title="Seed demo entries"
      description="Add fictional drafts for testing and screenshots, replacing matching entries."
      {...toMessageProps(results.seeding)}
    >
      <Button variant="outline" disabled={runningTool !== null} onClick={() => setConfirming(true)}>
        {runningTool === 'seeding' ? 'Seeding…' : 'Seed 100 demo entries'}
      </Button>
      <ConfirmationDialog
        open={isConfirming}
        title="Seed demo entries?"
        description="The fictional entries stand on most days from January to May of this year. What you wrote on those days will be deleted, with its images and chats. This action cannot be undone."
        action="Seed demo entries"
        busyAction="Seeding…"
        variant="destructive"
        isBusy={runningTool !== null}
        onConfirm={() =>
          void runTool('seeding', seed, "Orvale couldn't load demo entries.").then(() => setConfirming(false))
        }
        onClose={() => setConfirming(false)}
      />
    </SettingsRow>
  )
}

interface ResetAnalyzedEntriesProps extends ToolProps {
  count: number | null
  onAnalyzedCount: (count: number) => void
}

const RESET_FAILED = "Orvale couldn't reset analyzed entries."

function ResetAnalyzedEntries({ runningTool, runTool, results, count, onAnalyzedCount }: ResetAnalyzedEntriesProps) {
  const [isConfirming, setConfirming] = useState(false)
  const reset = async () => {
    const { success, resetCount, error } = await analysis.resetAllToDrafts()
    if (!success) throw new Error(error)
    onAnalyzedCount(0)
    return pluralize(resetCount, '1 analyzed entry is now a draft.', `${resetCount} analyzed entries are now drafts.`)
  }
  return (
    <SettingsRow
      title="Reset analyzed entries"
      description={describeAnalyzedCount(count)}
      {...toMessageProps(results.resetting)}
    >
      {count !== null && count > 0 && (
        <Button variant="destructive" disabled={runningTool !== null} onClick={() => setConfirming(true)}>
          Reset {count} {pluralize(count, 'entry', 'entries')}
        </Button>
      )}
      <ConfirmationDialog
        open={isConfirming}
        title="Reset all analyzed entries?"
        description="Orvale will return every analyzed entry to draft and remove its Moments, relations, quotes, embeddings, entry chats, and orphaned Threads. Nothing will be rescheduled: each entry will stay a draft until you manually finish it again."
        action="Reset to drafts"
        busyAction="Resetting…"
        variant="destructive"
        isBusy={runningTool !== null}
        onConfirm={() => void runTool('resetting', reset, RESET_FAILED).then(() => setConfirming(false))}
        onClose={() => setConfirming(false)}
      />
    </SettingsRow>
  )
}

function describeAnalyzedCount(count: number | null): string {
  if (count === null) return 'Checking analyzed entries…'
  if (count === 0) return 'There are no analyzed entries to reset.'
  const entries = pluralize(count, 'entry can', 'entries can')
  return `${count} ${entries} be reset to test analysis manually, one at a time.`
}

const MAX_FINISHED_AT_ONCE = 500

function FinishOldestEntries({ runningTool, runTool, results }: ToolProps) {
  const [typedLimit, setTypedLimit] = useState('10')
  const [isConfirming, setConfirming] = useState(false)
  const limit = Number(typedLimit)
  const isValid = Number.isSafeInteger(limit) && limit >= 1 && limit <= MAX_FINISHED_AT_ONCE

  const finish = async () => {
    const { count } = await database.entries.finishOldestUnfinished(limit)
    if (count === 0) return 'There are no unfinished entries to finish.'
    return pluralize(
      count,
      'Finished the oldest unfinished entry and queued it for analysis.',
      `Finished the ${count} oldest unfinished entries and queued them for analysis.`,
    )
  }
  return (
    <SettingsRow
      title="Finish oldest unfinished entries"
      description="Mark a batch of the oldest unfinished entries as finished and queue each one for analysis. Available only in development."
      message={results.finishing?.message}
    >
      <Input
        type="number"
        aria-label="Number of oldest unfinished entries to finish"
        className="h-8 w-20 tabular-nums"
        min={1}
        max={MAX_FINISHED_AT_ONCE}
        step={1}
        disabled={runningTool !== null}
        value={typedLimit}
        onChange={(event) => setTypedLimit(event.target.value)}
      />
      <Button variant="outline" disabled={!isValid || runningTool !== null} onClick={() => setConfirming(true)}>
        Finish oldest
      </Button>
      <ConfirmationDialog
        open={isConfirming}
        title={`Finish the oldest ${limit} unfinished ${pluralize(limit, 'entry', 'entries')}?`}
        description={`Orvale will mark up to ${limit} of the oldest unfinished entries as finished and schedule them for analysis. Their finished state will be saved locally and synced.`}
        action="Finish entries"
        busyAction="Finishing…"
        isBusy={runningTool !== null}
        onConfirm={() =>
          void runTool('finishing', finish, "Orvale couldn't finish the oldest unfinished entries.").then(() =>
            setConfirming(false),
          )
        }
        onClose={() => setConfirming(false)}
      />
    </SettingsRow>
  )
}
