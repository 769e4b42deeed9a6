import { type ComponentType, type ReactNode, useEffect, useState } from 'react'

const pendingPreloads: (() => Promise<void>)[] = []

/**
 * Returns a component that loads its code when it is first rendered, and shows nothing until then. Use this instead of
 * the lazy components of TanStack Router and React, which delay screens:
 *
 * - TanStack Router shows nothing at all, not even the lock screen, until the page of the current route is loaded.
 * - React can wait 300 ms before it shows a component that has just been loaded.
 */
export function lazyView<Name extends string, Props extends object>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
): (props: Props) => ReactNode {
  let View: ComponentType<Props> | undefined
  const preload = async () => {
    View ??= (await load())[name]
  }
  pendingPreloads.push(preload)

  return function LazyView(props: Props) {
    const [, setLoaded] = useState(View !== undefined)
    const [failure, setFailure] = useState<{ error: unknown }>()
    useEffect(() => {
      let isMounted = true
      preload().then(
        () => isMounted && setLoaded(true),
        (error) => isMounted && setFailure({ error }),
      )
      return () => {
        isMounted = false
      }
    }, [])
    if (failure) throw failure.error // errors that are thrown while rendering open the error screen
    return View && <View {...props} />
  }
}

/** Loads all lazy views while the page is idle, so that they open without a delay later. */
export function preloadViews(): void {
  const preload = pendingPreloads.shift()
  if (!preload) return
  requestIdleCallback(() => void preload().finally(preloadViews))
}
