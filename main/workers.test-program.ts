// The worker process for `workers.test.ts`. With the argument "as main process", this program starts a worker itself.
// The test then kills this program, and checks that the worker ends, too.
import { openWorkerPort } from '#services/worker-port.ts'
import { startWorker } from '#shell/workers.ts'

export type Task = { do: 'return and exit'; bytes: Uint8Array; code: number } | { do: 'crash' } | { do: 'wait' }

const port = openWorkerPort<unknown, Task>()
port?.onMessage((task) => {
  if (task.do === 'crash') throw new Error('This worker was told to crash')
  if (task.do === 'wait') return port.postMessage('waiting')
  port.postMessage({ bytes: task.bytes })
  port.exit(task.code)
})

if (process.argv[2] === 'as main process') {
  const worker = startWorker<Task>('main/workers.test-program', { name: 'test-worker', output: 'drop' })
  worker.onMessage(() => console.log(worker.pid))
  worker.postMessage({ do: 'wait' })
}
