import type { CSSProperties, ReactNode, Ref } from 'react'
import { cn } from '../../ui/cn.ts'
import { ScrollArea } from '../../ui/scroll-area.tsx'

interface PageContainerProps {
  children: ReactNode
  /** Of the block behind the column, which is at least as high as the view. */
  className?: string
  style?: CSSProperties
  /** Of the centred column. */
  contentClassName?: string
  /** Of the whole scrolling area. */
  containerClassName?: string
  scrollAreaId?: string
  viewportRef?: Ref<HTMLDivElement>
  viewportClassName?: string
}

/** The scrolling body of a page. */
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
