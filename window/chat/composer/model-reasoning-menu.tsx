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

type ModelSettings = Pick<ChatSettings, 'model' | 'setModel' | 'reasoningEffort' | 'setReasoningEffort'>

interface ModelReasoningMenuProps extends ModelSettings {
  section: 'model' | 'reasoning'
  /** The menu item that opens this submenu. */
  children: ReactNode
}

export function ModelReasoningMenu({ section, children, ...settings }: ModelReasoningMenuProps) {
  const slider = useRef<HTMLDivElement>(null)
  const wasOpenedByKey = useRef(false)
  return (
    <DropdownMenuSub
      onOpenChange={(_isOpen, { event }) => {
        wasOpenedByKey.current = event.type === 'keydown'
      }}
      // When a menu is opened with the keyboard, it focuses only menu items. The slider isn't one, so focus it here.
      onOpenChangeComplete={(isOpen) => {
        if (isOpen && wasOpenedByKey.current) slider.current?.querySelector('input')?.focus()
      }}
    >
      {children}
      {section === 'model' ? (
        <DropdownMenuSubContent className="min-w-55 whitespace-nowrap">
          <ModelOptions {...settings} />
        </DropdownMenuSubContent>
      ) : (
        <DropdownMenuSubContent align="end" className="w-62 px-3.5 py-3">
          <ReasoningEffortSlider {...settings} slider={slider} />
        </DropdownMenuSubContent>
      )}
    </DropdownMenuSub>
  )
}

export function getEffortLabel(model: ReflectModel, effort: string): string {
  const supportedEffort = normalizeReflectReasoningEffort(model, effort)
  const option = getReflectReasoningEffortOptions(model).find(({ value }) => value === supportedEffort)
  return option?.label ?? supportedEffort
}

function ModelOptions({ model, setModel, reasoningEffort, setReasoningEffort }: ModelSettings) {
  const chooseModel = async (newModel: ReflectModel) => {
    const supportedEffort = normalizeReflectReasoningEffort(newModel, reasoningEffort)
    try {
      await setModel(newModel)
    } catch {
      return // the parent component shows the error
    }
    if (supportedEffort !== reasoningEffort) setReasoningEffort(supportedEffort)
  }
  return (
    <DropdownMenuRadioGroup aria-label="Model" value={model} onValueChange={(newModel) => void chooseModel(newModel)}>
      {TINFOIL_REFLECT_MODELS.map(({ slug, label }) => (
        <DropdownMenuRadioItem key={slug} value={slug} closeOnClick>
          <ModelLogo slug={slug} tone="mono" className="text-ink-soft!" />
          {label}
        </DropdownMenuRadioItem>
      ))}
    </DropdownMenuRadioGroup>
  )
}

function ReasoningEffortSlider({
  model,
  reasoningEffort,
  setReasoningEffort,
  slider,
}: ModelSettings & { slider: RefObject<HTMLDivElement | null> }) {
  const options = getReflectReasoningEffortOptions(model)
  const supportedEffort = normalizeReflectReasoningEffort(model, reasoningEffort)
  const selectedIndex = options.findIndex(({ value }) => value === supportedEffort)
  const label = getEffortLabel(model, reasoningEffort)
  return (
    <>
      <div className="flex justify-between text-label">
        <span className="text-ink-faint">Reasoning effort</span>
        <span className="font-medium text-ink">{label}</span>
      </div>
      <Slider
        ref={slider}
        onKeyDown={keepSliderKeysFromMenu}
        className="mt-3 w-full"
        min={0}
        max={Math.max(options.length - 1, 1)}
        step={1}
        checkpoints={options.length}
        value={Math.max(selectedIndex, 0)}
        disabled={options.length <= 1}
        getAriaLabel={() => 'Reasoning effort'}
        getAriaValueText={() => label}
        onValueChange={(index) => {
          const option = options[index]
          if (option) setReasoningEffort(option.value)
        }}
      />
    </>
  )
}

/** Prevents the menu from reacting to keys that move the slider. The menu would select an item or close. */
function keepSliderKeysFromMenu(event: KeyboardEvent): void {
  const movesSlider = /^(Arrow|Page|Home|End)/.test(event.key)
  if (movesSlider) event.stopPropagation()
}
