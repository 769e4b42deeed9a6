/**
 * Shows the recovery phrase: 24 words that unlock the journal if the password is lost. Each phrase is shown only once.
 */

import { Check, Copy } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button } from '../ui/button.tsx'
import { cn } from '../ui/cn.ts'

/**
 * Shows the numbered words of the recovery phrase in columns. They are read from top to bottom, as on a list on paper.
 */
export function RecoveryWords({
  phrase,
  afterNumber,
  className,
}: {
  phrase: string
  afterNumber?: string
  className?: string
}) {
  return (
    <ol
      aria-label="Recovery key"
      className={cn(
        'grid select-text grid-flow-col grid-cols-2 grid-rows-12 gap-x-6 rounded-card bg-well px-5 py-4 sm:grid-cols-3 sm:grid-rows-8',
        className,
      )}
    >
      {phrase
        .trim()
        .split(/\s+/)
        .map((word, index) => (
          <li key={index} className="flex items-baseline gap-2.5 py-1.5 font-code text-ui text-ink">
            <span className="w-5 select-none text-right text-note text-ink-faint">
              {index + 1}
              {afterNumber}
            </span>
            {word}
          </li>
        ))}
    </ol>
  )
}

const COPIED_MS = 1800

interface CopyWordsButtonProps {
  phrase: string
  label: string
  /** Called after each attempt to copy, with undefined if it has succeeded. */
  onError: (error: Error | undefined) => void
}

export function CopyWordsButton({ phrase, label, onError }: CopyWordsButtonProps) {
  const [copyCount, setCopyCount] = useState(0)
  const [isCopied, setCopied] = useState(false)

  // Show "Copied" for a while. The time starts again with each copy.
  useEffect(() => {
    const timer = setTimeout(() => setCopied(false), COPIED_MS)
    return () => clearTimeout(timer)
  }, [copyCount])

  async function copyPhrase() {
    try {
      await navigator.clipboard.writeText(phrase)
      onError(undefined)
      setCopied(true)
      setCopyCount(copyCount + 1)
    } catch (error) {
      onError(error as Error)
    }
  }

  return (
    <Button variant="ghost" onClick={copyPhrase}>
      {isCopied ? <Check /> : <Copy />}
      <span aria-live="polite">{isCopied ? 'Copied' : label}</span>
    </Button>
  )
}
