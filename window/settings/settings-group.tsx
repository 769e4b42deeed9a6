import type { ReactNode } from 'react'
import { cn } from '../ui/cn.ts'
import { Item, ItemActions, ItemContent, ItemDescription, ItemGroup, ItemTitle } from '../ui/item.tsx'

export function SettingsGroup({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="mt-9">
      <h3 className="border-b border-line pb-2 text-label font-medium text-ink-faint">{title}</h3>
      <ItemGroup>{children}</ItemGroup>
    </section>
  )
}

interface SettingsRowProps {
  title: string
  description?: ReactNode
  /** The result of the last action in this row. */
  message?: string | null | undefined
  tone?: keyof typeof tones
  /** The controls, such as buttons. */
  children?: ReactNode
}

const tones = { normal: 'text-ink', muted: 'text-ink-soft', danger: 'text-danger' }

export function SettingsRow({ title, description, message, tone = 'normal', children }: SettingsRowProps) {
  return (
    <Item>
      <ItemContent>
        <ItemTitle>{title}</ItemTitle>
        {description && <ItemDescription className="line-clamp-none">{description}</ItemDescription>}
      </ItemContent>
      {children && <ItemActions>{children}</ItemActions>}
      {/* Render this element even without a message, because screen readers only announce changes of existing elements. */}
      <p role="status" className={cn('basis-full text-label empty:hidden', tones[tone])}>
        {message}
      </p>
    </Item>
  )
}
