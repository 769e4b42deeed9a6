import { useState } from 'react'

/** Returns whether the condition is true or was true in an earlier render. */
export function useHasBeenTrue(condition: boolean): boolean {
  const [hasBeenTrue, setHasBeenTrue] = useState(false)
  if (condition && !hasBeenTrue) setHasBeenTrue(true) // React renders the component again before it shows anything
  return hasBeenTrue
}
