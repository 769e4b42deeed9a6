import { useEffect, useMemo, useState } from 'react'
import type { ChapterDocument } from '#shared/chapter-document.ts'
import { TableOfContentsRail } from '../frame/page/table-of-contents-rail.tsx'
import { prefersReducedMotion } from '../ui/motion.ts'
import { chapterOutlineItems } from './outline-items.ts'

/** Beside the text, as long as there is room. */
export function ChapterOutline({ document: chapter }: { document: ChapterDocument }) {
  const items = useMemo(() => chapterOutlineItems(chapter), [chapter])
  const activeItemId = useSectionInView(items.map(({ id }) => id).join(' '))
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

/** A section counts once its top has come so near to the top of the view. */
const READING_LINE = 140

function useSectionInView(ids: string): string | undefined {
  const [active, setActive] = useState<string>()

  useEffect(() => {
    const sections = ids.split(' ').flatMap((id) => document.getElementById(id) ?? [])
    const viewport = sections[0]?.closest('[data-slot=scroll-area-viewport]')
    if (!viewport) return
    let frame = 0

    const find = () => {
      const line = viewport.getBoundingClientRect().top + READING_LINE
      const { scrollTop, clientHeight, scrollHeight } = viewport
      const isAtEnd = scrollTop > 0 && scrollTop + clientHeight >= scrollHeight - 2
      const reached = sections.filter((section) => isAtEnd || section.getBoundingClientRect().top <= line)
      setActive(reached.at(-1)?.id)
    }
    const findSoon = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(find)
    }
    find()
    viewport.addEventListener('scroll', findSoon, { passive: true })
    window.addEventListener('resize', findSoon)
    return () => {
      cancelAnimationFrame(frame)
      viewport.removeEventListener('scroll', findSoon)
      window.removeEventListener('resize', findSoon)
    }
  }, [ids])

  return active ?? ids.split(' ')[0]
}
