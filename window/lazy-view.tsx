import { lazyRouteComponent } from '@tanstack/react-router'
import type { ComponentType } from 'react'

const preloads: (() => unknown)[] = []

/**
 * A view whose script is loaded when it is first drawn. It is wrapped, since the router waits for a lazy component that it
 * can recognise: the lock screen would then wait for the editor behind it.
 */
export function lazyView<Name extends string, Props extends object>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
) {
  const View = lazyRouteComponent(load, name) as ComponentType<Props> & { preload?: () => unknown }
  preloads.push(() => View.preload?.())
  return (props: Props) => <View {...props} />
}

/** Fetches all views in quiet moments, so that none is waited for later. */
export function preloadViews(): void {
  const next = preloads.shift()
  if (!next) return
  requestIdleCallback(async () => {
    await next()
    preloadViews()
  })
}
