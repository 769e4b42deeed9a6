/** Runs the benchmarks. Prints each measured value with its budget, and some with a baseline to compare them with. */

import '#main/memory-limits.ts'
import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Measurement } from './measurement.ts'
import { measureSlowdown } from './slowdown.ts'

const OTHER_FILES = ['run.ts', 'measurement.ts', 'slowdown.ts', 'ai-service.ts']
const selectedSubjects = process.argv.slice(2)

async function main() {
  const files = readdirSync(import.meta.dirname).filter((file) => file.endsWith('.ts') && !OTHER_FILES.includes(file))
  for (const file of files) {
    const subject = basename(file, '.ts')
    if (selectedSubjects.length > 0 && !selectedSubjects.includes(subject)) continue
    const { measure } = (await import(join(import.meta.dirname, file))) as {
      measure: () => Measurement[] | Promise<Measurement[]>
    }
    const slowdown = measureSlowdown()
    const note =
      slowdown > 1 ? `  (budgets for times are ${slowdown.toFixed(1)} times larger, because this computer is slow)` : ''
    console.log(`\n${subject.padEnd(48)}${formatColumns('measured', 'budget', 'baseline')}${note}`)
    for (const { what, budget: normalBudget, baseline, ...measured } of await measure()) {
      const [value, unit, budget] =
        'ms' in measured ? [measured.ms, 'ms', normalBudget * slowdown] : [measured.megabytes, 'MB', normalBudget]
      const columns = [value, budget, baseline].map((number) =>
        number === undefined ? '' : `${round(number)} ${unit}`,
      )
      console.log(`  ${what.padEnd(46)}${formatColumns(...columns)}${value > budget ? '  over budget' : ''}`)
    }
  }
}

const formatColumns = (...columns: string[]) => columns.map((text) => text.padStart(12)).join('')
const round = (value: number) => (value < 10 ? Number(value.toPrecision(2)) : Math.round(value))

await main()
