import { type KeyboardEvent, type ReactNode, type RefObject, useRef } from 'react'
import {
  getReflectReasoningEffortOptions,
  normalizeReflectReasoningEffort,
  type ReflectModel,
  TINFOIL_REFLECT_MODELS,
} from '#shared/models.ts'
import {
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSub,
  DropdownMenuSubContent,
} from '../../ui/dropdown-menu.tsx'
import { Slider } from '../../ui/slider.tsx'
import type { ChatSettings } from '../chat-settings.ts'
import { ModelLogo } from './model-logo.tsx'

type Choices = Pick<ChatSettings, 'model' | 'setModel' | 'reasoningEffort' | 'setReasoningEffort'>

interface ModelReasoningMenuProps extends Choices {
  section: 'model' | 'reasoning'
  /** What opens it. */
  children: ReactNode
}

/** Which model answers, or how long it thinks, as part of another menu. */
export function ModelReasoningMenu({ section, children, ...choices }: ModelReasoningMenuProps) {
  const slider = useRef<HTMLDivElement>(null)
  const isByKey = useRef(false)
  return (
    <DropdownMenuSub
      onOpenChange={(_isOpen, { event }) => {
        isByKey.current = event.type === 'keydown'
      }}
      // By itself a menu moves the focus only to its items, and the slider is none.
      onOpenChangeComplete={(isOpen) => {
        if (isOpen && isByKey.current) slider.current?.querySelector('input')?.focus()
      }}
    >
      {children}
      {section === 'model' ? (
        <DropdownMenuSubContent className="min-w-55 whitespace-nowrap">
          <Models {...choices} />
        </DropdownMenuSubContent>
      ) : (
        <DropdownMenuSubContent align="end" className="w-62 px-3.5 py-3">
          <Effort {...choices} slider={slider} />
        </DropdownMenuSubContent>
      )}
    </DropdownMenuSub>
  )
}

export function effortLabel(model: ReflectModel, effort: string): string {
  const fitting = normalizeReflectReasoningEffort(model, effort)
  return getReflectReasoningEffortOptions(model).find(({ value }) => value === fitting)?.label ?? fitting
}

function Models({ model, setModel, reasoningEffort, setReasoningEffort }: Choices) {
  const choose = async (next: ReflectModel) => {
    const fitting = normalizeReflectReasoningEffort(next, reasoningEffort)
    try {
      await setModel(next)
    } catch {
      return
    }
    if (fitting !== reasoningEffort) setReasoningEffort(fitting)
  }
  return (
    <DropdownMenuRadioGroup aria-label="Model" value={model} onValueChange={(next) => void choose(next)}>
      {TINFOIL_REFLECT_MODELS.map(({ slug, label }) => (
        <DropdownMenuRadioItem key={slug} value={slug} closeOnClick>
          <ModelLogo slug={slug} tone="mono" className="text-ink-soft!" />
          {label}
        </DropdownMenuRadioItem>
      ))}
    </DropdownMenuRadioGroup>
  )
}

function Effort({
  model,
  reasoningEffort,
  setReasoningEffort,
  slider,
}: Choices & { slider: RefObject<HTMLDivElement | null> }) {
  const options = getReflectReasoningEffortOptions(model)
  const fitting = normalizeReflectReasoningEffort(model, reasoningEffort)
  const label = effortLabel(model, reasoningEffort)
  return (
    <>
      <div className="flex justify-between text-label">
        <span className="text-ink-faint">Reasoning effort</span>
        <span className="font-medium text-ink">{label}</span>
      </div>
      <Slider
        ref={slider}
        onKeyDown={keepFromMenu}
        className="mt-3 w-full"
        min={0}
        max={Math.max(options.length - 1, 1)}
        step={1}
        checkpoints={options.length}
        value={Math.max(
          options.findIndex(({ value }) => value === fitting),
          0,
        )}
        disabled={options.length <= 1}
        getAriaLabel={() => 'Reasoning effort'}
        getAriaValueText={() => label}
        onValueChange={(position) => {
          const chosen = options[position]
          if (chosen) setReasoningEffort(chosen.value)
        }}
      />
    </>
  )
}

/** On the slider these keys are its own. In a menu they choose an item, or close it. */
function keepFromMenu(event: KeyboardEvent): void {
  if (/^(Arrow|Page|Home|End)/.test(event.key)) event.stopPropagation()
}
