import { Fragment } from 'react'
import { findHighlightRanges } from '#shared/highlight.ts'
import { cn } from './cn.ts'

interface HighlightedTextProps {
  text: string
  /** The words to highlight in `text`. Accents and capital letters make no difference. */
  query: string
  className?: string
}

export function HighlightedText({ text, query, className = 'text-ink' }: HighlightedTextProps) {
  const ranges = findHighlightRanges(text, query)
  if (ranges.length === 0) return text
  return (
    <>
      {ranges.map(({ start, end }, index) => (
        <Fragment key={start}>
          {text.slice(ranges[index - 1]?.end ?? 0, start)}
          <mark className={cn('bg-transparent text-inherit', className)}>{text.slice(start, end)}</mark>
        </Fragment>
      ))}
      {text.slice(ranges.at(-1)?.end)}
    </>
  )
}
