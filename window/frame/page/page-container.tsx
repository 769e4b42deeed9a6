import type { CSSProperties, ReactNode, Ref } from 'react'
import { cn } from '../../ui/cn.ts'
import { ScrollArea } from '../../ui/scroll-area.tsx'

interface PageContainerProps {
  children: ReactNode
  /** Class names for the element that gives the page its background. It is at least as high as the visible area. */
  className?: string
  style?: CSSProperties
  /** Class names for the centred column with the content. */
  contentClassName?: string
  /** Class names for the whole scroll area. */
  containerClassName?: string
  scrollAreaId?: string
  viewportRef?: Ref<HTMLDivElement>
  viewportClassName?: string
}

/** The content of a page, in a centred column that scrolls. */
export function PageContainer({
  children,
  className,
  style,
  contentClassName,
  containerClassName,
  scrollAreaId,
  viewportRef,
  viewportClassName,
}: PageContainerProps) {
  return (
    <ScrollArea
      id={scrollAreaId}
      className={cn('h-full', containerClassName)}
      viewportRef={viewportRef}
      viewportClassName={viewportClassName}
    >
      <div className={cn('flex min-h-full flex-col bg-page', className)} style={style}>
        <div className={cn('mx-auto w-full max-w-wide px-6 pt-7 pb-24 sm:px-8', contentClassName)}>{children}</div>
      </div>
    </ScrollArea>
  )
}
