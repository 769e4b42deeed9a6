import { Search } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { Input } from './input.tsx'

interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'type'> {
  /** The placeholder of the empty field, such as "Search chapters". It is also the field's name for screen readers. */
  label: string
}

export function SearchField({ label, className, ...props }: SearchFieldProps) {
  return (
    <div className={cn('relative w-60', className)}>
      <Search className="pointer-events-none absolute top-1/2 left-2.5 -translate-y-1/2 text-ink-faint" />
      <Input
        type="search"
        aria-label={label}
        placeholder={label}
        // Make the browser's clear button grey. By default, it is bright blue.
        className="h-8 pl-8 [&::-webkit-search-cancel-button]:opacity-60 [&::-webkit-search-cancel-button]:grayscale"
        {...props}
      />
    </div>
  )
}
