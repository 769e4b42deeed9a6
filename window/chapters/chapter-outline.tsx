import { useEffect, useMemo, useState } from 'react'
import type { ChapterDocument } from '#shared/chapter-document.ts'
import { TableOfContentsRail } from '../frame/page/table-of-contents-rail.tsx'
import { prefersReducedMotion } from '../ui/motion.ts'
import { chapterOutlineItems } from './outline-items.ts'

/** The table of contents beside the text. It is hidden if the page is too narrow. */
export function ChapterOutline({ document: chapter }: { document: ChapterDocument }) {
  const items = useMemo(() => chapterOutlineItems(chapter), [chapter])
  const activeItemId = useActiveSectionId(items.map(({ id }) => id).join(' '))
  return (
    <div className="pointer-events-none absolute inset-y-0 left-[max(0rem,50%-31.25rem)] z-10 pt-16 hidden @5xl/page:block">
      <TableOfContentsRail
        items={items}
        activeItemId={activeItemId}
        onSelect={scrollToChapterSection}
        ariaLabel="Chapter outline"
        className="pointer-events-auto sticky top-1/2 -translate-y-1/2"
      />
    </div>
  )
}

function scrollToChapterSection(id: string): void {
  document
    .getElementById(id)
    ?.scrollIntoView({ block: 'start', behavior: prefersReducedMotion() ? 'instant' : 'smooth' })
}

/** The outline highlights a section when its top is this close to the top of the visible area. */
const ACTIVATION_DISTANCE_PX = 140

/**
 * Returns the id of the section that the user is reading. Takes the ids as one string, separated by spaces, because a
 * new array in each render would run the effect again.
 */
function useActiveSectionId(sectionIds: string): string | undefined {
  const [activeId, setActiveId] = useState<string>()

  useEffect(() => {
    const sections = sectionIds.split(' ').flatMap((id) => document.getElementById(id) ?? [])
    const viewport = sections[0]?.closest('[data-slot=scroll-area-viewport]')
    if (!viewport) return
    let frame = 0

    const updateActiveSection = () => setActiveId(findActiveSection(sections, viewport)?.id)
    const scheduleUpdate = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(updateActiveSection)
    }
    updateActiveSection()
    viewport.addEventListener('scroll', scheduleUpdate, { passive: true })
    window.addEventListener('resize', scheduleUpdate)
    return () => {
      cancelAnimationFrame(frame)
      viewport.removeEventListener('scroll', scheduleUpdate)
      window.removeEventListener('resize', scheduleUpdate)
    }
  }, [sectionIds])

  return activeId ?? sectionIds.split(' ')[0]
}

function findActiveSection(sections: HTMLElement[], viewport: Element): HTMLElement | undefined {
  const { scrollTop, clientHeight, scrollHeight } = viewport
  const isScrolledToEnd = scrollTop > 0 && scrollTop + clientHeight >= scrollHeight - 2
  if (isScrolledToEnd) return sections.at(-1)

  const activationLine = viewport.getBoundingClientRect().top + ACTIVATION_DISTANCE_PX
  return sections.findLast((section) => section.getBoundingClientRect().top <= activationLine)
}
