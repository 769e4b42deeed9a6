import { type ComponentType, type ReactNode, useEffect, useState } from 'react'

const preloads: (() => Promise<void>)[] = []

/**
 * A view whose script is loaded when it is first drawn; until then its place is empty. Neither the router's nor React's own
 * lazy components serve here: the router draws nothing, not even the lock screen, before it has fetched the page behind
 * it, and React shows a view that was waited for only after 300 ms.
 */
export function lazyView<Name extends string, Props extends object>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
): (props: Props) => ReactNode {
  let View: ComponentType<Props> | undefined
  const preload = async () => {
    View ??= (await load())[name]
  }
  preloads.push(preload)

  return function LazyView(props: Props) {
    const [, setLoaded] = useState(View !== undefined)
    useEffect(() => {
      let isAwaited = true
      const settle = (next: () => boolean) => isAwaited && setLoaded(next)
      const fail = (error: unknown) =>
        settle(() => {
          throw error // while drawing, where the error screen catches it
        })
      preload().then(() => settle(() => true), fail)
      return () => {
        isAwaited = false
      }
    }, [])
    return View && <View {...props} />
  }
}

/** Fetches all views in quiet moments, so that none is waited for later. */
export function preloadViews(): void {
  const preload = preloads.shift()
  if (!preload) return
  requestIdleCallback(() => void preload().finally(preloadViews))
}
