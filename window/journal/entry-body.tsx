import { format } from 'date-fns'
import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { toDayKey } from '#shared/day-key.ts'
import { JournalEditor } from '../editor/journal-editor.tsx'
import { PageHeader } from '../frame/page/page-header.tsx'
import { Button } from '../ui/button.tsx'
import { Spinner } from '../ui/spinner.tsx'
import type { Day } from './use-day.ts'

interface EntryBodyProps {
  day: Day
  date: Date
  isPage: boolean
  onClose: () => void
}

/** The date as a heading, and below it the editor, a loading message or an error. */
export function EntryBody({ day, date, isPage, onClose }: EntryBodyProps) {
  const focusReason = useRef<FocusReason>(isPage ? 'page-opened' : null)
  return (
    <>
      <PageHeader
        title={
          <>
            {format(date, 'EEEE, MMMM d')}
            <span className="text-ink-faint">{format(date, ', yyyy')}</span>
          </>
        }
      />
      <EntryContent day={day} date={date} focusReason={focusReason} onClose={onClose} />
    </>
  )
}

interface EntryContentProps extends Omit<EntryBodyProps, 'isPage'> {
  focusReason: RefObject<FocusReason>
}

function EntryContent({ day, date, focusReason, onClose }: EntryContentProps) {
  if (day.error) {
    return (
      <Problem
        title="Entry unavailable"
        text={day.error.message || "We couldn't load this entry right now."}
        retry="Try again"
        onRetry={day.reload}
        onClose={onClose}
      />
    )
  }
  if (day.isUnreadable) {
    return (
      <Problem
        title="This entry needs attention"
        text="This entry could not be opened because its saved content is invalid. Reload the entry or choose another date."
        retry="Reload entry"
        onRetry={day.reload}
        onClose={onClose}
      />
    )
  }
  if (day.entry === undefined) return <Loading title={format(date, 'EEEE, MMMM d, yyyy')} />
  return <EntryEditor key={day.editorKey} day={day} focusReason={focusReason} />
}

type FocusReason = 'page-opened' | 'editor-replaced' | null

/** The editor of a day. If it has the focus when it is replaced by a new one, the new editor gets the focus. */
function EntryEditor({ day, focusReason }: { day: Day; focusReason: RefObject<FocusReason> }) {
  const { autosave, editor, updateText, addImage, isWritable } = day
  const [initialContent] = useState(autosave.text)
  const root = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    const container = root.current
    // Someone who opens today's page or an empty one most likely wants to write.
    const isEmptyOrToday = initialContent.length === 0 || day.day === toDayKey(new Date())
    const shouldStartWriting = focusReason.current === 'page-opened' && isEmptyOrToday
    if (shouldStartWriting || focusReason.current === 'editor-replaced') editor.current?.focusEnd()
    if (shouldStartWriting) scrollToCursor()
    return () => {
      focusReason.current = container?.contains(document.activeElement) ? 'editor-replaced' : null
    }
  }, [editor, focusReason, initialContent, day.day])

  return (
    <div ref={root} className="flex flex-1 flex-col">
      <JournalEditor
        ref={editor}
        initialContent={initialContent}
        onChange={updateText}
        editable={isWritable}
        onUploadImage={addImage}
        className="flex-1"
      />
    </div>
  )
}

function scrollToCursor(): void {
  const line = getSelection()?.focusNode?.parentElement
  if (!line) return
  const isBelowWindow = line.getBoundingClientRect().bottom > innerHeight
  if (isBelowWindow) line.scrollIntoView({ block: 'center' })
}

/** This message appears with a delay (`appear-late`), since most entries are loaded before anyone could read it. */
function Loading({ title }: { title: string }) {
  return (
    <div role="status" className="mt-6 flex gap-3 text-ui appear-late">
      <Spinner role="presentation" aria-hidden className="mt-0.5" />
      <div>
        <p className="text-ink">Loading entry...</p>
        <p className="text-ink-soft">We're getting your writing surface ready for {title}.</p>
      </div>
    </div>
  )
}

interface ProblemProps {
  title: string
  text: ReactNode
  retry: string
  onRetry: () => void
  onClose: () => void
}

function Problem({ title, text, retry, onRetry, onClose }: ProblemProps) {
  return (
    <div role="alert" className="mt-6 rounded-card bg-danger-wash px-5 py-4 text-ui text-ink">
      <p className="font-medium">{title}</p>
      <p className="mt-1 text-ink-soft">{text}</p>
      <div className="mt-4 flex gap-2">
        <Button variant="outline" size="sm" onClick={onRetry}>
          {retry}
        </Button>
        <Button variant="ghost" size="sm" onClick={onClose}>
          Back to entries
        </Button>
      </div>
    </div>
  )
}
