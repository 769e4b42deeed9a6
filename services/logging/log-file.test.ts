import { mkdtempSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createLogFileOpener } from './log-file.ts'

test('limits the size of the log files, and always keeps the newest lines', () => {
  const folder = join(mkdtempSync(join(tmpdir(), 'logs-')), 'missing', 'folders')
  const openLogFile = () => createLogFileOpener(folder)({ name: 'main.log', maxBytes: 1000 })
  const [mainProcessLog, workerLog] = [openLogFile(), openLogFile()]
  for (let count = 0; count < 200; count++) (count % 2 ? mainProcessLog : workerLog).write(`line ${count} é`)

  expect(readdirSync(folder).sort()).toEqual(['main.log', 'main.old.log'])
  for (const name of readdirSync(folder)) expect(statSync(join(folder, name)).size).toBeLessThanOrEqual(1000)
  const lines = ['main.old.log', 'main.log'].flatMap((name) =>
    readFileSync(join(folder, name), 'utf8').trim().split('\n'),
  )
  expect(lines.length).toBeGreaterThan(75)
  expect(lines).toEqual(Array.from(lines, (_, index) => `line ${200 - lines.length + index} é`))
})
