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

/** Most things are there before anyone could read this, so it comes late. */
export function GatheringState({ children }: { children: ReactNode }) {
  return (
    <div role="status" className="flex flex-1 items-center justify-center gap-2.5 text-ui text-ink-soft appear-late">
      <Spinner role="presentation" aria-hidden /> {children}
    </div>
  )
}

/** In the middle of what would have shown the thing. */
export function MissingState(texts: { title: string; description: string }) {
  return (
    <div className="grid flex-1 place-items-center">
      <NotFoundState {...texts} />
    </div>
  )
}

/** In place of a list that fills while one writes. */
export function UnwrittenState({ title, description }: { title: string; description: string }) {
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
