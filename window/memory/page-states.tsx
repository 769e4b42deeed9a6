import { useNavigate } from '@tanstack/react-router'
import type { ReactNode } from 'react'
import { toDayKey } from '#shared/day-key.ts'
import { Button } from '../ui/button.tsx'
import {
  Empty,
  EmptyAction,
  EmptyDescription,
  EmptyHeader,
  EmptyMedia,
  EmptyTitle,
  NotFoundState,
} from '../ui/empty.tsx'
import { Spinner } from '../ui/spinner.tsx'

/**
 * A loading message. It appears with a delay (`appear-late`), since most things are loaded before anyone could read it.
 */
export function LoadingState({ children }: { children: ReactNode }) {
  return (
    <div role="status" className="flex flex-1 items-center justify-center gap-2.5 text-ui text-ink-soft appear-late">
      <Spinner role="presentation" aria-hidden /> {children}
    </div>
  )
}

export function CenteredNotFoundState(texts: { title: string; description: string }) {
  return (
    <div className="grid flex-1 place-items-center">
      <NotFoundState {...texts} />
    </div>
  )
}

/**
 * Shown instead of a list that is still empty, for example when there are no threads yet. Its button opens today's
 * entry.
 */
export function EmptyListState({ title, description }: { title: string; description: string }) {
  const navigate = useNavigate()
  return (
    <div className="grid flex-1 place-items-center">
      <Empty>
        <EmptyHeader>
          <EmptyMedia>
            <img src="./illustrations/open-book.svg" alt="" />
          </EmptyMedia>
          <EmptyTitle>{title}</EmptyTitle>
          <EmptyDescription>{description}</EmptyDescription>
        </EmptyHeader>
        <EmptyAction>
          <Button onClick={() => void navigate({ to: '/journal', search: { date: toDayKey(new Date()) } })}>
            Start writing
          </Button>
        </EmptyAction>
      </Empty>
    </div>
  )
}
