import { Tabs, TabsList, TabsTrigger } from './tabs.tsx'

interface FilterTabsProps<Filter extends string> {
  label: string
  filters: [Filter, label: string][]
  value: Filter
  onValueChange: (filter: Filter) => void
}

/** Tabs that filter the list below them. Their labels line up with the list's left edge. */
export function FilterTabs<Filter extends string>({ label, filters, value, onValueChange }: FilterTabsProps<Filter>) {
  return (
    <Tabs value={value} onValueChange={onValueChange}>
      <TabsList aria-label={label} className="-ml-3">
        {filters.map(([filter, name]) => (
          <TabsTrigger key={filter} value={filter}>
            {name}
          </TabsTrigger>
        ))}
      </TabsList>
    </Tabs>
  )
}
