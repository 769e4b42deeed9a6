import type { ReactNode } from 'react'
import { cn } from '../../ui/cn.ts'

interface PageHeaderProps {
  title: ReactNode
  subtitle?: ReactNode
  actions?: ReactNode
  titleBadge?: ReactNode
  className?: string
  /** Hides the title from view, but not from screen readers. */
  hideTitle?: boolean
}

export function PageHeader({ title, subtitle, actions, titleBadge, className, hideTitle }: PageHeaderProps) {
  return (
    <header className={cn('flex items-start justify-between gap-6', className)}>
      <div className="min-w-0">
        <div className="flex items-center gap-3">
          <h1 className={hideTitle ? 'sr-only' : 'min-w-0 font-book text-h1 text-ink text-balance wrap-anywhere'}>
            {title}
          </h1>
          {titleBadge}
        </div>
        {subtitle && <p className="mt-1 text-label text-ink-faint">{subtitle}</p>}
      </div>
      {actions && <div className="flex shrink-0 items-center gap-2">{actions}</div>}
    </header>
  )
}
