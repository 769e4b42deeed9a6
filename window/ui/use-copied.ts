import { useEffect, useState } from 'react'

/** For a button that copies something. `isCopied` is true for `forMs` milliseconds after `showCopied` was called. */
export function useCopied(forMs: number): { isCopied: boolean; showCopied: () => void } {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), forMs)
    return () => clearTimeout(timer)
  }, [isCopied, forMs])
  return { isCopied, showCopied: () => setCopied(true) }
}
