/** Prints each measured figure beside its budget and beside the bare library call that it can't beat. */

import '#main/memory-limits.ts'
import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Figure } from './figures.ts'
import { measurePace } from './pace.ts'

const helpers = ['run.ts', 'figures.ts', 'pace.ts', 'ai-service.ts']
const wanted = process.argv.slice(2)

async function main() {
  const files = readdirSync(import.meta.dirname).filter((file) => file.endsWith('.ts') && !helpers.includes(file))
  for (const file of files) {
    const thing = basename(file, '.ts')
    if (wanted.length > 0 && !wanted.includes(thing)) continue
    const { figures } = (await import(join(import.meta.dirname, file))) as {
      figures: () => Figure[] | Promise<Figure[]>
    }
    const pace = measurePace()
    const note = pace > 1 ? `  (times are allowed to be ${pace.toFixed(1)} times as long on this computer now)` : ''
    console.log(`\n${thing.padEnd(48)}${columns('measured', 'budget', 'bare call')}${note}`)
    for (const { what, budget: planned, bare, ...measured } of await figures()) {
      const [value, unit, budget] =
        'ms' in measured ? [measured.ms, 'ms', planned * pace] : [measured.megabytes, 'MB', planned]
      const texts = [value, budget, bare].map((number) => (number === undefined ? '' : `${rounded(number)} ${unit}`))
      console.log(`  ${what.padEnd(46)}${columns(...texts)}${value > budget ? '  over budget' : ''}`)
    }
  }
}

const columns = (...texts: string[]) => texts.map((text) => text.padStart(12)).join('')
const rounded = (value: number) => (value < 10 ? Number(value.toPrecision(2)) : Math.round(value))

await main()
