import type { ReactNode } from 'react'

export function SidebarGroup({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div data-slot="sidebar-group" className="mt-6">
      <div data-slot="sidebar-group-label" className="px-2.5 pb-1 text-note font-medium text-ink-faint">
        {label}
      </div>
      <div data-slot="sidebar-group-content">{children}</div>
    </div>
  )
}
