import { QueryClientProvider } from '@tanstack/react-query'
import { createRoot } from 'react-dom/client'
import { onTestFinished } from 'vitest'
import { createQueryClient } from '../data/query-client.ts'

/**
 * Runs a hook as a screen of the window does, until the test ends. `result` is what the last drawing saw, `drawings` how
 * often the screen was drawn.
 */
export function runHook<Result>(useIt: () => Result, cache = createQueryClient()) {
  const screen = { cache, result: undefined as Result, drawings: 0, close: () => root.unmount() }
  function Screen() {
    screen.result = useIt()
    screen.drawings++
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
