import { QueryClientProvider } from '@tanstack/react-query'
import { createRoot } from 'react-dom/client'
import { onTestFinished } from 'vitest'
import { createQueryClient } from '../data/query-client.ts'

/**
 * Calls a hook in a component that stays rendered until the test ends. `result` is the last value that the hook has
 * returned, and `renderCount` is the number of times that the component was rendered.
 */
export function renderHook<Result>(useHook: () => Result, cache = createQueryClient()) {
  const screen = { cache, result: undefined as Result, renderCount: 0, close: () => root.unmount() }
  function Screen() {
    screen.result = useHook()
    screen.renderCount++
    return null
  }
  const root = createRoot(document.createElement('div'))
  root.render(
    <QueryClientProvider client={cache}>
      <Screen />
    </QueryClientProvider>,
  )
  onTestFinished(() => {
    screen.close()
    cache.clear()
  })
  return screen
}
