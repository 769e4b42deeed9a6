import { onFoot, type Pursuit, pursuits } from '../words/pursuits.ts'

const OTHERWISE = new Set(
  `drove drive driving car bus train bike bicycle cycled cycling ride rode walk walked hike hiked hiking swim swam flight motorway
    gefahren auto bahn zug rad radern fahrrad radtour spaziert spaziergang gewandert wanderung geschwommen
    voiture velo marche randonnee balade nage`.split(/\s+/),
)
const running = pursuits.labelsIn('running').values().next().value

/** The pursuits that a text speaks of, with the words that say so. */
export function* pursuitsIn(words: string[]): Generator<{ pursuit: Pursuit; found: string }> {
  for (const { label, found } of pursuits.find(words)) {
    const pursuit = label === onFoot && !words.some((word) => OTHERWISE.has(word)) ? running : label
    if (pursuit && pursuit !== onFoot) yield { pursuit, found }
  }
}
