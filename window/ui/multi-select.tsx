/*
 * Builds a field that opens a list from which one or several options can be chosen. `MultiSelect`
 * holds the open state, the selection and a map of labels, and shares them with the other parts
 * through a context. `MultiSelectContent` renders its children twice: once without output, and
 * once inside the popup as the visible list. In both copies, an option reports its label to the
 * map in an effect, and the closed field looks up the labels there. Choosing an option calls
 * `toggleValue`, which updates the selection and tells the caller.
 */
import { Check, ChevronDown } from 'lucide-react'
import {
  type ComponentProps,
  createContext,
  Fragment,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useRef,
  useState,
} from 'react'
import { cn } from './cn.ts'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from './command.tsx'
import { Popover, PopoverContent, PopoverTrigger } from './popover.tsx'
import { selectTriggerClassName } from './select.tsx'

interface MultiSelectState {
  open: boolean
  setOpen: (open: boolean) => void
  selectedValues: ReadonlySet<string>
  /** Whether only one value can be selected. */
  single: boolean
  toggleValue: (value: string) => void
  /** The label of each value. */
  items: ReadonlyMap<string, ReactNode>
  onItemAdded: (value: string, label: ReactNode) => void
}

export const MultiSelectContext = createContext<MultiSelectState | null>(null)

export function useMultiSelectContext(): MultiSelectState {
  const state = useContext(MultiSelectContext)
  if (!state) throw new Error('useMultiSelectContext must be used within a MultiSelectContext')
  return state
}

interface MultiSelectProps {
  /** The selected values, if the caller stores them. Without this, the component stores them itself. */
  values?: string[]
  /**
   * Read only on the first render. Later changes have no effect.
   */
  defaultValues?: string[]
  /**
   * Receives the whole new selection, not only the value that changed.
   */
  onValuesChange?: (values: string[]) => void
  single?: boolean
  children: ReactNode
}

export function MultiSelect({ values, defaultValues, onValuesChange, single = false, children }: MultiSelectProps) {
  const [open, setOpen] = useState(false)
  const [internalValues, setInternalValues] = useState(() => new Set(values ?? defaultValues))
  const [items, setItems] = useState<ReadonlyMap<string, ReactNode>>(new Map())
  // If the caller passes `values`, they decide what is shown. The internal copy is still updated,
  // but not displayed.
  const selectedValues = values ? new Set(values) : internalValues

  const toggleValue = (value: string) => {
    // Works on a copy, because the old set may be React state. With `single`, the copy starts
    // empty: if "a" is selected, choosing "b" gives only "b", and choosing "a" again gives an
    // empty selection.
    const next = new Set(single ? [] : selectedValues)
    if (selectedValues.has(value)) next.delete(value)
    else next.add(value)
    if (single) setOpen(false)
    setInternalValues(next)
    onValuesChange?.([...next])
  }

  // Must keep the same identity between renders, because the effect of each option depends on it.
  // Returning the known map for an unchanged label lets React skip the update. Entries are never
  // removed, so a label outlives its option.
  const onItemAdded = useCallback((value: string, label: ReactNode) => {
    setItems((known) => (known.get(value) === label ? known : new Map(known).set(value, label)))
  }, [])

  return (
    <MultiSelectContext value={{ open, setOpen, selectedValues, single, toggleValue, items, onItemAdded }}>
      <Popover open={open} onOpenChange={setOpen} modal>
        {children}
      </Popover>
    </MultiSelectContext>
  )
}

export function MultiSelectTrigger({
  size = 'default',
  className,
  children,
  ...props
}: ComponentProps<typeof PopoverTrigger> & { size?: 'default' | 'sm' }) {
  const { open } = useMultiSelectContext()
  return (
    <PopoverTrigger
      data-slot="multi-select-trigger"
      data-size={size}
      role="combobox"
      aria-expanded={open}
      className={cn(selectTriggerClassName, className)}
      {...props}
    >
      {children}
      <ChevronDown className="size-3.5 text-ink-faint" />
    </PopoverTrigger>
  )
}

export function MultiSelectValue({
  placeholder,
  className,
  ...props
}: ComponentProps<'span'> & { placeholder?: string }) {
  const { selectedValues, items } = useMultiSelectContext()
  // Drops values without a known label before the commas are placed. If "a", "b" and "c" are
  // selected and "b" has no label, the field shows the other two with one comma between them.
  const valuesWithLabel = [...selectedValues].filter((value) => items.has(value))
  const isEmpty = selectedValues.size === 0 && placeholder
  return (
    <span data-slot="multi-select-value" className={cn('truncate', isEmpty && 'text-ink-faint', className)} {...props}>
      {isEmpty
        ? placeholder
        : valuesWithLabel.map((value, index) => (
            <Fragment key={value}>
              {index > 0 && ', '}
              {items.get(value)}
            </Fragment>
          ))}
    </span>
  )
}

/**
 * Whether the options are part of an invisible copy of the list. This copy only collects the labels of the options,
 * because the closed field must show labels before the list is opened for the first time.
 */
const LabelsOnly = createContext(false)

interface MultiSelectContentProps extends Omit<ComponentProps<typeof PopoverContent>, 'children'> {
  search?: boolean | { placeholder?: string; emptyMessage?: string }
  children: ReactNode
}

export function MultiSelectContent({ search = true, className, children, ...props }: MultiSelectContentProps) {
  // Receives the first focus when there is no search input. With search, the popover chooses what
  // to focus.
  const list = useRef<HTMLDivElement>(null)
  const { placeholder, emptyMessage } = typeof search === 'object' ? search : {}
  return (
    <>
      <LabelsOnly value>{children}</LabelsOnly>
      <PopoverContent
        data-slot="multi-select-content"
        align="start"
        initialFocus={search ? undefined : list}
        className={cn('flex max-h-(--available-height) w-(--anchor-width) flex-col p-0', className)}
        {...props}
      >
        <Command>
          {search && <CommandInput placeholder={placeholder} aria-label={placeholder} />}
          <CommandList ref={list}>
            {search && <CommandEmpty>{emptyMessage}</CommandEmpty>}
            {children}
          </CommandList>
        </Command>
      </PopoverContent>
    </>
  )
}

/**
 * In the invisible copy, this renders only the children, without a group around them, so the
 * options inside still report their labels.
 */
export function MultiSelectGroup(props: ComponentProps<typeof CommandGroup>) {
  return useContext(LabelsOnly) ? props.children : <CommandGroup data-slot="multi-select-group" {...props} />
}

interface MultiSelectItemProps extends Omit<ComponentProps<typeof CommandItem>, 'value'> {
  value: string
  /** What the closed field shows for this option when it is selected. By default, this is the text of the option. */
  badgeLabel?: ReactNode
}

export function MultiSelectItem({ value, badgeLabel, onSelect, children, ...props }: MultiSelectItemProps) {
  const { selectedValues, toggleValue, onItemAdded } = useMultiSelectContext()
  const label = badgeLabel ?? children
  // Must stay above the early return. Options in the invisible copy render nothing, but their
  // effect still has to run.
  useEffect(() => onItemAdded(value, label), [onItemAdded, value, label])
  if (useContext(LabelsOnly)) return null

  const selected = selectedValues.has(value)
  return (
    <CommandItem
      data-slot="multi-select-item"
      value={value}
      keywords={typeof children === 'string' ? [children] : undefined}
      aria-checked={selected}
      onSelect={() => {
        // Runs before the caller's `onSelect`, which is taken out of the props so that it can't
        // replace the toggle.
        toggleValue(value)
        onSelect?.(value)
      }}
      {...props}
    >
      <span className="min-w-0 truncate">{children}</span>
      {selected && <Check className="ml-auto text-pen!" />}
    </CommandItem>
  )
}
