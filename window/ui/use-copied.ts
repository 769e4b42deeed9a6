import { useEffect, useState } from 'react'

/** For a button that says for a moment that it has copied something. */
export function useCopied(forMs: number): { isCopied: boolean; showCopied: () => void } {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), forMs)
    return () => clearTimeout(timer)
  }, [isCopied, forMs])
  return { isCopied, showCopied: () => setCopied(true) }
}
