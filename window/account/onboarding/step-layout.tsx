import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../ui/cn.ts'
import { ScreenHeading } from '../form-parts.tsx'
import { onboardingStepPosition, onboardingSteps } from './steps.ts'

/**
 * The minimum height of a step. It keeps the step numbers at the same place when the next step is shorter or longer.
 */
const stepHeight = 'min-h-104'

interface OnboardingFrameProps {
  children: ReactNode
  /** A button in the upper right corner. */
  action?: ReactNode
}

export function OnboardingFrame({ children, action }: OnboardingFrameProps) {
  return (
    <div className="relative h-full overflow-y-auto bg-page [scrollbar-gutter:stable_both-edges]">
      <div className="absolute top-0 right-5 flex h-14 items-center">{action}</div>
      <main className="flex min-h-full px-6 py-12">
        <div className={cn('m-auto w-full max-w-form', stepHeight)}>{children}</div>
      </main>
    </div>
  )
}

interface OnboardingStepLayoutProps {
  step: string
  title: string
  description: string
  children: ReactNode
}

export function OnboardingStepLayout({ step, title, description, children }: OnboardingStepLayoutProps) {
  return (
    <>
      <OnboardingProgress step={step} />
      <ScreenHeading title={title} className="mt-9 text-center">
        {description}
      </ScreenHeading>
      {children}
    </>
  )
}

export function OnboardingProgress({ step, complete = false }: { step?: string; complete?: boolean }) {
  const total = onboardingSteps.length
  const current = step ? onboardingStepPosition(step).current : total
  return (
    <ol aria-label="Onboarding progress" className="flex justify-center">
      {onboardingSteps.map((key, index) => {
        const position = index + 1
        const state = complete ? 'done' : getStepState(position, current)
        return (
          <li key={key} aria-current={state === 'current' ? 'step' : undefined} className="flex items-center">
            <span
              aria-hidden
              className={cn(
                'grid size-7 place-items-center rounded-full text-label font-medium tabular-nums',
                state === 'done' && 'bg-success text-on-success',
                state === 'current' && 'text-ink ring-2 ring-success ring-inset',
                state === 'ahead' && 'bg-hover text-ink-faint',
              )}
            >
              {state === 'done' ? <Check className="size-3.5 stroke-[2.5]" /> : position}
            </span>
            <span className="sr-only">{`Step ${position} of ${total}${spokenStates[state]}`}</span>
            {position < total && <Connector state={state} />}
          </li>
        )
      })}
    </ol>
  )
}

type StepState = 'done' | 'current' | 'ahead'

/** Screen readers read this text after the number of a step. */
const spokenStates: Record<StepState, string> = { done: ', completed', current: ', current step', ahead: '' }

function getStepState(position: number, currentPosition: number): StepState {
  if (position < currentPosition) return 'done'
  return position === currentPosition ? 'current' : 'ahead'
}

/**
 * The line between two step numbers. The line after the current step grows to half its length when the step appears.
 */
function Connector({ state }: { state: StepState }) {
  return (
    <span aria-hidden className="mx-2 h-0.5 w-12 overflow-hidden rounded-full bg-line">
      <span
        className={cn(
          'block h-full rounded-full bg-success',
          state === 'done' && 'w-full',
          state === 'current' && 'w-1/2 transition-[width] duration-300 ease-out starting:w-0',
          state === 'ahead' && 'w-0',
        )}
      />
    </span>
  )
}
