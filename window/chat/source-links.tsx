/** Links within a text that open an entry, a moment, a thread or a reflection. */

import { Feather, type LucideIcon, MessageCircle, NotebookText, Spool } from 'lucide-react'
import type { KeyboardEvent, MouseEvent, ReactNode } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { momentsRepository } from '../data/repositories.ts'
import { useDetailPeekNavigation } from '../frame/peek/peek-navigation.tsx'
import { cn } from '../ui/cn.ts'

export type SourceTarget =
  | { kind: 'entry'; id: string; date: DayKey }
  /**
   * The moment may no longer exist, because analysing a day again replaces its moments. The link then opens the entry
   * of `date` instead.
   */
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

interface SourceLinkAppearance {
  children: ReactNode
  /** Accessible name. Defaults to the kind of the source, followed by the link text. */
  label?: string
  showIcon?: boolean
}

interface SourceLinkButtonProps extends SourceLinkAppearance {
  kind: SourceKind
  onOpen: (event: MouseEvent<HTMLElement>) => void
}

/**
 * A button within a line of text. It isn't a `<button>`, because that couldn't wrap to the next line like the text
 * around it.
 */
export function SourceLinkButton({ kind, children, label, showIcon = false, onOpen }: SourceLinkButtonProps) {
  const Icon = sourceKindIcons[kind]
  const clickWithKeyboard = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    event.currentTarget.click()
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a `<button>` can't wrap like text.
    <span
      role="button"
      tabIndex={0}
      aria-label={label}
      data-slot="source-link"
      onClick={onOpen}
      onKeyDown={clickWithKeyboard}
      className={cn(
        // `unicode-bidi: isolate` keeps an Arabic link text from moving the punctuation around it.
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

export function SourceLink({ source, ...appearance }: SourceLinkAppearance & { source: SourceTarget }) {
  const openSource = useOpenSource()
  return <SourceLinkButton kind={source.kind} {...appearance} onOpen={() => openSource(source)} />
}

export function useOpenSource(): (source: SourceTarget) => void {
  const { openEntryPeek, openMomentPeek, openThreadPeek, openReflectionPeek } = useDetailPeekNavigation()
  const openMoment = async (id: string, date?: DayKey) => {
    if (date !== undefined && (await isMomentDeleted(id))) openEntryPeek(date)
    else openMomentPeek(id)
  }
  return (source) => {
    if (source.kind === 'entry') openEntryPeek(source.date)
    else if (source.kind === 'moment') void openMoment(source.id, source.date)
    else if (source.kind === 'thread') openThreadPeek(source.id)
    else openReflectionPeek(source.id, source.messageId)
  }
}

async function isMomentDeleted(id: string): Promise<boolean> {
  try {
    return (await momentsRepository.getById(id)) === null
  } catch {
    return false
  }
}
