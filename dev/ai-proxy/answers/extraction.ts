import { describeMoment } from '../reading/moment-descriptions.ts'
import { joinTextUnits, splitIntoMoments, type TextUnit } from '../reading/moments.ts'
import { type ChatBody, firstUserText } from '../requests.ts'

/**
 * Splits an entry into its moments. If the program asks for a correction, it gets the same answer again, because the
 * first one was already complete.
 */
export function answerExtraction(body: ChatBody) {
  const moments = splitIntoMoments(parseTextUnits(firstUserText(body)))
  return {
    moments: moments.map((units) => ({ ...describeMoment(joinTextUnits(units)), source_ranges: toIdRanges(units) })),
  }
}

/**
 * Parses the numbered units of an entry, such as sentences and list items. A line that begins with "{" contains one
 * unit as JSON. An empty line stands for an empty line in the entry. All other lines are ignored.
 */
function parseTextUnits(list: string): TextUnit[] {
  const units: TextUnit[] = []
  let isAfterEmptyLine = false
  for (const line of list.split('\n')) {
    if (line.startsWith('{')) {
      units.push({ ...JSON.parse(line), startsParagraph: isAfterEmptyLine && units.length > 0 })
    }
    isAfterEmptyLine = line.trim() === ''
  }
  return units
}

/** Returns the ids of the units as ranges. For example, 1, 2, 3 and 5 become the ranges from 1 to 3 and from 5 to 5. */
function toIdRanges(units: TextUnit[]) {
  const ranges: { first: number; last: number }[] = []
  for (const { id } of units) {
    const lastRange = ranges.at(-1)
    if (lastRange?.last === id - 1) lastRange.last = id
    else ranges.push({ first: id, last: id })
  }
  return ranges
}
