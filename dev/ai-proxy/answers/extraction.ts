import type { ChatBody } from '../kinds.ts'
import { textOf } from '../kinds.ts'
import { cutIntoMoments, markdownOf, type Unit } from '../reading/moments.ts'
import { describe } from '../reading/telling.ts'

/** Cuts a page into its moments. Asked to correct itself, it reads the page again: its answer was complete already. */
export function answerExtraction({ messages }: ChatBody) {
  const units = unitsIn(textOf(messages.find(({ role }) => role === 'user')))
  return {
    moments: cutIntoMoments(units).map((moment) => ({
      ...describe(markdownOf(moment)),
      source_ranges: rangesOf(moment),
    })),
  }
}

/** Each line is a unit as JSON; an empty one stands where the page has one. The heading above them is no unit. */
function unitsIn(listing: string): Unit[] {
  const units: Unit[] = []
  let isApart = false
  for (const line of listing.split('\n')) {
    if (line.startsWith('{')) units.push({ ...JSON.parse(line), isApart: isApart && units.length > 0 })
    isApart = line.trim() === ''
  }
  return units
}

function rangesOf(units: Unit[]) {
  const ranges: { first: number; last: number }[] = []
  for (const { id } of units) {
    const range = ranges.at(-1)
    if (range?.last === id - 1) range.last = id
    else ranges.push({ first: id, last: id })
  }
  return ranges
}
