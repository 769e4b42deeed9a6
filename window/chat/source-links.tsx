/** What stands in a text for an item of the journal, and opens it. */

import { Feather, type LucideIcon, MessageCircle, NotebookText, Spool } from 'lucide-react'
import type { KeyboardEvent, MouseEvent, ReactNode } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { momentsRepository } from '../data/repositories.ts'
import { useDetailPeekNavigation } from '../frame/peek/peek-navigation.tsx'
import { cn } from '../ui/cn.ts'

export type SourceTarget =
  | { kind: 'entry'; id: string; date: DayKey }
  /** A day that is finished once more has other moments. Where the date is known, it leads to the day then. */
  | { kind: 'moment'; id: string; date?: DayKey | undefined }
  | { kind: 'thread'; id: string }
  | { kind: 'reflection'; id: string; messageId?: string }

export type SourceKind = SourceTarget['kind']

export const sourceKindLabels: Record<SourceKind, string> = {
  entry: 'Entry',
  moment: 'Moment',
  thread: 'Thread',
  reflection: 'Chat',
}

export const sourceKindIcons: Record<SourceKind, LucideIcon> = {
  entry: NotebookText,
  moment: Feather,
  thread: Spool,
  reflection: MessageCircle,
}

interface SourceLinkLook {
  children: ReactNode
  /** Read out in place of the kind and the words. */
  label?: string
  showIcon?: boolean
}

interface SourceLinkButtonProps extends SourceLinkLook {
  kind: SourceKind
  onOpen: (event: MouseEvent<HTMLElement>) => void
}

/** Part of a line, as a `<button>` could not be: it breaks where the words around it do. */
export function SourceLinkButton({ kind, children, label, showIcon = false, onOpen }: SourceLinkButtonProps) {
  const Icon = sourceKindIcons[kind]
  const press = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    event.currentTarget.click()
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: see above.
    <span
      role="button"
      tabIndex={0}
      aria-label={label}
      data-slot="source-link"
      onClick={onOpen}
      onKeyDown={press}
      className={cn(
        // Isolated, an Arabic source leaves the punctuation around it in its place.
        'cursor-pointer rounded-mark transition-colors [unicode-bidi:isolate] hover:bg-pen-wash',
        showIcon ? 'font-medium text-link' : 'underline decoration-pen/45 decoration-[1.5px] underline-offset-[0.22em]',
      )}
    >
      {showIcon && <Icon aria-hidden className="mr-1 inline size-[0.95em] -translate-y-px" />}
      {!label && <span className="sr-only select-none">{sourceKindLabels[kind]}: </span>}
      {children}
    </span>
  )
}

export function SourceLink({ source, ...look }: SourceLinkLook & { source: SourceTarget }) {
  const openSource = useOpenSource()
  return <SourceLinkButton kind={source.kind} {...look} onOpen={() => openSource(source)} />
}

export function useOpenSource(): (source: SourceTarget) => void {
  const { openEntryPeek, openMomentPeek, openThreadPeek, openReflectionPeek } = useDetailPeekNavigation()
  const openMoment = async (id: string, date?: DayKey) => {
    const isGone = date !== undefined && (await momentsRepository.getById(id).catch(() => undefined)) === null
    if (isGone) openEntryPeek(date)
    else openMomentPeek(id)
  }
  return (source) => {
    if (source.kind === 'entry') openEntryPeek(source.date)
    else if (source.kind === 'moment') void openMoment(source.id, source.date)
    else if (source.kind === 'thread') openThreadPeek(source.id)
    else openReflectionPeek(source.id, source.messageId)
  }
}
