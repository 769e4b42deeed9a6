/** Tools for trying the program, which the main process refuses outside development. */

import { useCallback, useEffect, useState } from 'react'
import { errorText } from '#shared/error-text.ts'
import { pluralize } from '#shared/pluralize.ts'
import { Button } from '../ui/button.tsx'
import { Input } from '../ui/input.tsx'
import { ConfirmationDialog } from './confirmation-dialog.tsx'
import { SettingsGroup, SettingsRow } from './settings-group.tsx'

type Tool = 'seeding' | 'resetting' | 'finishing'

interface ToolProps {
  /** One tool at a time: each works on the days of the others. */
  running: Tool | null
  /** Answers what to tell, or throws it. */
  run: (tool: Tool, work: () => Promise<string>, fallback: string) => Promise<void>
  results: Partial<Record<Tool, { message: string; isError: boolean }>>
}

export function DevelopmentSection() {
  const [running, setRunning] = useState<Tool | null>(null)
  const [results, setResults] = useState<ToolProps['results']>({})
  const [analyzedCount, setAnalyzedCount] = useState<number | null>(null)

  const tell = useCallback((tool: Tool, message: string, isError: boolean) => {
    setResults((known) => ({ ...known, [tool]: { message, isError } }))
  }, [])
  const run: ToolProps['run'] = async (tool, work, fallback) => {
    setRunning(tool)
    setResults((known) => ({ ...known, [tool]: undefined }))
    try {
      tell(tool, await work(), false)
    } catch (error) {
      tell(tool, errorText(error, fallback), true)
    }
    setRunning(null)
  }

  useEffect(() => {
    analysis.getAnalyzedEntryCount().then(
      ({ count }) => setAnalyzedCount(count),
      () => {
        setAnalyzedCount(0)
        tell('resetting', "Orvale couldn't inspect analyzed entries right now.", true)
      },
    )
  }, [tell])

  const tools = { running, run, results }
  return (
    <>
      <SettingsGroup title="Demo journal">
        <SeedDemo {...tools} onAnalyzedCount={setAnalyzedCount} />
      </SettingsGroup>
      <SettingsGroup title="AI testing">
        <ResetAnalyzed {...tools} count={analyzedCount} onAnalyzedCount={setAnalyzedCount} />
      </SettingsGroup>
      <SettingsGroup title="Entry testing">
        <FinishOldest {...tools} />
      </SettingsGroup>
    </>
  )
}

const resultOf = (result: ToolProps['results'][Tool]) => ({
  message: result?.message,
  tone: result?.isError ? ('danger' as const) : ('normal' as const),
})

function SeedDemo({
  running,
  run,
  results,
  onAnalyzedCount,
}: ToolProps & { onAnalyzedCount: (count: number) => void }) {
  const [isAsking, setAsking] = useState(false)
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
      {...resultOf(results.seeding)}
    >
      <Button variant="outline" disabled={running !== null} onClick={() => setAsking(true)}>
        {running === 'seeding' ? 'Seeding…' : 'Seed 100 demo entries'}
      </Button>
      <ConfirmationDialog
        open={isAsking}
        title="Seed demo entries?"
        description="The fictional entries stand on most days from January to May of this year. What you wrote on those days will be deleted, with its images and chats. This action cannot be undone."
        action="Seed demo entries"
        busyAction="Seeding…"
        variant="destructive"
        isBusy={running !== null}
        onConfirm={() => void run('seeding', seed, "Orvale couldn't load demo entries.").then(() => setAsking(false))}
        onClose={() => setAsking(false)}
      />
    </SettingsRow>
  )
}

interface ResetAnalyzedProps extends ToolProps {
  count: number | null
  onAnalyzedCount: (count: number) => void
}

const RESET_FAILED = "Orvale couldn't reset analyzed entries."

function ResetAnalyzed({ running, run, results, count, onAnalyzedCount }: ResetAnalyzedProps) {
  const [isAsking, setAsking] = useState(false)
  const reset = async () => {
    const { success, resetCount, error } = await analysis.resetAllToDrafts()
    if (!success) throw new Error(error)
    onAnalyzedCount(0)
    return pluralize(resetCount, '1 analyzed entry is now a draft.', `${resetCount} analyzed entries are now drafts.`)
  }
  return (
    <SettingsRow title="Reset analyzed entries" description={describe(count)} {...resultOf(results.resetting)}>
      {count !== null && count > 0 && (
        <Button variant="destructive" disabled={running !== null} onClick={() => setAsking(true)}>
          Reset {count} {pluralize(count, 'entry', 'entries')}
        </Button>
      )}
      <ConfirmationDialog
        open={isAsking}
        title="Reset all analyzed entries?"
        description="Orvale will return every analyzed entry to draft and remove its Moments, relations, quotes, embeddings, entry chats, and orphaned Threads. Nothing will be rescheduled: each entry will stay a draft until you manually finish it again."
        action="Reset to drafts"
        busyAction="Resetting…"
        variant="destructive"
        isBusy={running !== null}
        onConfirm={() => void run('resetting', reset, RESET_FAILED).then(() => setAsking(false))}
        onClose={() => setAsking(false)}
      />
    </SettingsRow>
  )
}

function describe(count: number | null): string {
  if (count === null) return 'Checking analyzed entries…'
  if (count === 0) return 'There are no analyzed entries to reset.'
  const entries = pluralize(count, 'entry can', 'entries can')
  return `${count} ${entries} be reset to test analysis manually, one at a time.`
}

const MOST_FINISHED_AT_ONCE = 500

function FinishOldest({ running, run, results }: ToolProps) {
  const [typed, setTyped] = useState('10')
  const [isAsking, setAsking] = useState(false)
  const limit = Number(typed)
  const isValid = Number.isSafeInteger(limit) && limit >= 1 && limit <= MOST_FINISHED_AT_ONCE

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
        max={MOST_FINISHED_AT_ONCE}
        step={1}
        disabled={running !== null}
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
      />
      <Button variant="outline" disabled={!isValid || running !== null} onClick={() => setAsking(true)}>
        Finish oldest
      </Button>
      <ConfirmationDialog
        open={isAsking}
        title={`Finish the oldest ${limit} unfinished ${pluralize(limit, 'entry', 'entries')}?`}
        description={`Orvale will mark up to ${limit} of the oldest unfinished entries as finished and schedule them for analysis. Their finished state will be saved locally and synced.`}
        action="Finish entries"
        busyAction="Finishing…"
        isBusy={running !== null}
        onConfirm={() =>
          void run('finishing', finish, "Orvale couldn't finish the oldest unfinished entries.").then(() =>
            setAsking(false),
          )
        }
        onClose={() => setAsking(false)}
      />
    </SettingsRow>
  )
}
