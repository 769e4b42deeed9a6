import { Link, type LinkProps } from '@tanstack/react-router'
import { BookMarked, House, type LucideIcon, NotebookText, Spool } from 'lucide-react'
import { cn } from '../../ui/cn.ts'

interface SidebarNavItem {
  label: string
  to: LinkProps['to']
  icon: LucideIcon
  isActiveMatch: (path: string) => boolean
}

export const homeNavItems: SidebarNavItem[] = [
  { label: 'Home', to: '/home', icon: House, isActiveMatch: (path) => path === '/home' },
]

export const journalNavItems: SidebarNavItem[] = [
  {
    label: 'Journal',
    to: '/timeline',
    icon: NotebookText,
    isActiveMatch: (path) => path.startsWith('/timeline') || path === '/journal',
  },
]

export const memoryNavItems: SidebarNavItem[] = [
  {
    label: 'Threads',
    to: '/threads',
    icon: Spool,
    isActiveMatch: (path) => path.startsWith('/threads') || path.startsWith('/thread/'),
  },
  { label: 'Chapters', to: '/synthesis', icon: BookMarked, isActiveMatch: (path) => path === '/synthesis' },
]

export const sidebarRowClassName = (isActive = false) =>
  cn(
    'group relative flex h-8 items-center gap-2.5 rounded-control px-2.5 text-ui -outline-offset-2 transition-colors hover:bg-hover',
    isActive
      ? 'font-medium text-ink before:absolute before:-left-0.5 before:h-4 before:w-0.5 before:rounded-full before:bg-pen'
      : 'text-ink-soft hover:text-ink [&>svg]:text-ink-faint hover:[&>svg]:text-ink-soft',
  )

interface SidebarNavListProps {
  /** Accessible name of the list. */
  label: string
  items: SidebarNavItem[]
  currentPath: string
}

export function SidebarNavList({ label, items, currentPath }: SidebarNavListProps) {
  return (
    <nav aria-label={label} className="grid gap-0.5">
      {items.map(({ label: name, to, icon: Icon, isActiveMatch }) => {
        const isActive = isActiveMatch(currentPath)
        return (
          <Link
            key={name}
            to={to}
            aria-current={isActive ? 'page' : undefined}
            className={sidebarRowClassName(isActive)}
          >
            <Icon />
            {name}
          </Link>
        )
      })}
    </nav>
  )
}
