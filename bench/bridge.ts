import { monitorEventLoopDelay } from 'node:perf_hooks'
import { startTestShell } from '#shell/test-shell.ts'
import { type Measurement, median } from './measurement.ts'

const MIB = 1024 * 1024

/** Measures the messages between the page and the main process. The times are measured in the page. */
export async function measure(): Promise<Measurement[]> {
  const image = new Uint8Array(5 * MIB).fill(200)
  const { openWindow, closeShell } = startTestShell(
    { '/': '<title>Bench</title>' },
    {
      handleRequest: (_window, channel, args) => (channel === 'image' ? image : channel === 'echo' ? args[0] : null),
    },
  )
  try {
    const { page } = await openWindow()
    const timeInPage = async (preparation: string, action: string, runs: number) => {
      const times = await page.evaluate<number[]>(`(async () => {
        ${preparation}
        const times = []
        for (let n = 0; n < ${runs}; n++) {
          const start = performance.now()
          await ${action}
          times.push(performance.now() - start)
        }
        return times
      })()`)
      return median(times)
    }

    const roundTrip = await timeInPage("const text = 'x'.repeat(1024)", "ipc.request('echo', text)", 1000)
    const delay = monitorEventLoopDelay({ resolution: 1 })
    await timeInPage('', "ipc.request('image')", 3) // not counted: the first runs are slower
    delay.enable()
    const toPage = await timeInPage('', "ipc.request('image')", 9)
    const toMainProcess = await timeInPage(
      `const bytes = new Uint8Array(${25 * MIB}).fill(200)`,
      "ipc.request('take', bytes)",
      5,
    )
    delay.disable()
    return [
      { what: '1 KB to the main process and back', ms: roundTrip, budget: 1 },
      { what: 'image of 5 MiB to the page', ms: toPage, budget: 150 },
      { what: 'image of 25 MiB to the main process', ms: toMainProcess, budget: 500 },
      { what: '  longest block of the main process', ms: delay.max / 1e6, budget: 50 },
    ]
  } finally {
    await closeShell()
  }
}
