/** Prints each measured figure beside its budget and beside the bare library call that it can't beat. */

import '#main/memory-limits.ts'
import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Figure } from './figures.ts'

const helpers = ['run.ts', 'figures.ts', 'ai-service.ts']
const wanted = process.argv.slice(2)

async function main() {
  const files = readdirSync(import.meta.dirname).filter((file) => file.endsWith('.ts') && !helpers.includes(file))
  for (const file of files) {
    const thing = basename(file, '.ts')
    if (wanted.length > 0 && !wanted.includes(thing)) continue
    const { figures } = (await import(join(import.meta.dirname, file))) as {
      figures: () => Figure[] | Promise<Figure[]>
    }
    console.log(`\n${thing.padEnd(48)}${columns('measured', 'budget', 'bare call')}`)
    for (const { what, budget, bare, ...measured } of await figures()) {
      const [value, unit] = 'ms' in measured ? [measured.ms, 'ms'] : [measured.megabytes, 'MB']
      const texts = [value, budget, bare].map((number) => (number === undefined ? '' : `${rounded(number)} ${unit}`))
      console.log(`  ${what.padEnd(46)}${columns(...texts)}${value > budget ? '  over budget' : ''}`)
    }
  }
}

const columns = (...texts: string[]) => texts.map((text) => text.padStart(12)).join('')
const rounded = (value: number) => (value < 10 ? Number(value.toPrecision(2)) : Math.round(value))

await main()
