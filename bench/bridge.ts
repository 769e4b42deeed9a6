import { monitorEventLoopDelay } from 'node:perf_hooks'
import { startTestShell } from '#shell/test-shell.ts'
import { type Figure, median } from './figures.ts'

const MIB = 1024 * 1024

/** Times are taken in the page, where they are felt. */
export async function figures(): Promise<Figure[]> {
  const picture = new Uint8Array(5 * MIB).fill(200)
  const { openWindow, closeShell } = startTestShell(
    { '/': '<title>Bench</title>' },
    {
      handleRequest: (_window, channel, args) =>
        channel === 'picture' ? picture : channel === 'echo' ? args[0] : null,
    },
  )
  try {
    const { page } = await openWindow()
    const time = async (setUp: string, action: string, times: number) => {
      const taken = await page.evaluate<number[]>(`(async () => {
        ${setUp}
        const taken = []
        for (let n = 0; n < ${times}; n++) {
          const start = performance.now()
          await ${action}
          taken.push(performance.now() - start)
        }
        return taken
      })()`)
      return median(taken)
    }

    const text = await time("const text = 'x'.repeat(1024)", "ipc.request('echo', text)", 1000)
    const delay = monitorEventLoopDelay({ resolution: 1 })
    await time('', "ipc.request('picture')", 3) // the first ones compile the way
    delay.enable()
    const out = await time('', "ipc.request('picture')", 9)
    const into = await time(`const bytes = new Uint8Array(${25 * MIB}).fill(200)`, "ipc.request('take', bytes)", 5)
    delay.disable()
    return [
      { what: '1 KB to the main process and back', ms: text, budget: 1 },
      { what: 'image of 5 MiB to the page', ms: out, budget: 150 },
      { what: 'image of 25 MiB to the main process', ms: into, budget: 500 },
      { what: 'longest hold of the main process meanwhile', ms: delay.max / 1e6, budget: 50 },
    ]
  } finally {
    await closeShell()
  }
}
