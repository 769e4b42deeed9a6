import type { ChatBody } from '../kinds.ts'
import { messageText } from '../kinds.ts'
import { describeMoment } from '../reading/moment-descriptions.ts'
import { joinTextUnits, splitIntoMoments, type TextUnit } from '../reading/moments.ts'

/**
 * Splits an entry into its moments. If the program asks for a correction, it gets the same answer again, because the
 * first one was already complete.
 */
export function answerExtraction({ messages }: ChatBody) {
  const units = unitsIn(messageText(messages.find(({ role }) => role === 'user')))
  return {
    moments: splitIntoMoments(units).map((moment) => ({
      ...describeMoment(joinTextUnits(moment)),
      source_ranges: rangesOf(moment),
    })),
  }
}

/**
 * Parses the list of the entry's numbered units. Each line contains one unit as JSON. An empty line stands for an empty
 * line in the entry, and other lines are ignored.
 */
function unitsIn(listing: string): TextUnit[] {
  const units: TextUnit[] = []
  let isApart = false
  for (const line of listing.split('\n')) {
    if (line.startsWith('{')) units.push({ ...JSON.parse(line), startsParagraph: isApart && units.length > 0 })
    isApart = line.trim() === ''
  }
  return units
}

function rangesOf(units: TextUnit[]) {
  const ranges: { first: number; last: number }[] = []
  for (const { id } of units) {
    const range = ranges.at(-1)
    if (range?.last === id - 1) range.last = id
    else ranges.push({ first: id, last: id })
  }
  return ranges
}
