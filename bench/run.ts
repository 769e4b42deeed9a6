/** Runs the benchmarks. Prints each measured value with its budget, and some with a baseline to compare them with. */

import '#main/memory-limits.ts'
import type { Measurement } from './measurement.ts'
import { measureComputerSlowdown } from './slowdown.ts'

/** All benchmarks. `npm run bench search` runs only "search". Each file is loaded just before its benchmark runs. */
const BENCHMARKS: Record<string, () => Measurement[] | Promise<Measurement[]>> = {
  ai: async () => (await import('./ai.ts')).measureAiRequests(),
  analysis: async () => (await import('./analysis.ts')).measureAnalysis(),
  application: async () => (await import('./application.ts')).measureApplication(),
  bridge: async () => (await import('./bridge.ts')).measureBridge(),
  chapters: async () => (await import('./chapters.ts')).measureChapters(),
  conversation: async () => (await import('./conversation.ts')).measureConversationPage(),
  database: async () => (await import('./database.ts')).measureDatabase(),
  editor: async () => (await import('./editor.ts')).measureEditor(),
  export: async () => (await import('./export.ts')).measureExport(),
  finishing: async () => (await import('./finishing.ts')).measureTypingDuringAnalysis(),
  images: async () => (await import('./images.ts')).measureImages(),
  memory: async () => (await import('./memory.ts')).measureMomentsAndThreads(),
  records: async () => (await import('./records.ts')).measureEntries(),
  reflections: async () => (await import('./reflections.ts')).measureReflections(),
  search: async () => (await import('./search.ts')).measureSearch(),
  start: async () => (await import('./start.ts')).measureProgramStart(),
  sync: async () => (await import('./sync.ts')).measureSync(),
  views: async () => (await import('./views.ts')).measureLargeViews(),
}

/**
 * The first two arguments are the paths of Node and of this script. Without further names, all
 * benchmarks run. The order is that of the table, not that of the names given.
 */
const selectedNames = process.argv.slice(2)
for (const [name, runBenchmark] of Object.entries(BENCHMARKS)) {
  if (selectedNames.length > 0 && !selectedNames.includes(name)) continue
  // Measured anew before each benchmark, because the computer may be busier at one time than at
  // another.
  const slowdown = measureComputerSlowdown()
  printHeading(name, slowdown)
  for (const measurement of await runBenchmark()) printMeasurement(measurement, slowdown)
}

/**
 * The name is padded to 48 characters, which equals the indent of 2 and the 46 characters of the
 * rows below, so the columns line up.
 */
function printHeading(name: string, slowdown: number): void {
  const note = `  (budgets for times are ${slowdown.toFixed(1)} times larger, because this computer is slow)`
  const columns = formatColumns('measured', 'budget', 'baseline')
  console.log(`\n${name.padEnd(48)}${columns}${slowdown > 1 ? note : ''}`)
}

/**
 * Only budgets for times grow with the slowdown: at 1.5, a budget of 50 ms becomes 75 ms, while
 * 220 MB stay 220 MB. The comparison uses the unrounded values, so 50.3 ms is over a budget of 50
 * ms although both are printed as 50. A missing baseline leaves its column blank.
 */
function printMeasurement(measurement: Measurement, slowdown: number): void {
  const isTime = 'ms' in measurement
  const unit = isTime ? 'ms' : 'MB'
  const value = isTime ? measurement.ms : measurement.megabytes
  const budget = isTime ? measurement.budget * slowdown : measurement.budget
  const format = (number?: number) => (number === undefined ? '' : `${round(number)} ${unit}`)
  const columns = formatColumns(format(value), format(budget), format(measurement.baseline))
  console.log(`  ${measurement.what.padEnd(46)}${columns}${value > budget ? '  over budget' : ''}`)
}

function formatColumns(...columns: string[]): string {
  return columns.map((column) => column.padStart(12)).join('')
}

/**
 * Small values keep two significant digits, larger ones become whole numbers: 0.0123 gives 0.012,
 * 3.14 gives 3.1, and 152.6 gives 153.
 */
function round(value: number): number {
  return value < 10 ? Number(value.toPrecision(2)) : Math.round(value)
}
