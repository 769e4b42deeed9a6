import { distanceOnFoot, type Topic, topicLexicon } from '../words/topics.ts'

const OTHER_TRANSPORT = new Set(
  `drove drive driving car bus train bike bicycle cycled cycling ride rode walk walked hike hiked hiking swim swam flight motorway
    gefahren auto bahn zug rad radern fahrrad radtour spaziert spaziergang gewandert wanderung geschwommen
    voiture velo marche randonnee balade nage`.split(/\s+/),
)
const running = topicLexicon.labelsIn('running').values().next().value

/** Yields the topics of a text, each with the words that mention it. */
export function* findTopics(words: string[]): Generator<{ topic: Topic; found: string }> {
  for (const { label, found } of topicLexicon.find(words)) {
    const topic = label === distanceOnFoot && !words.some((word) => OTHER_TRANSPORT.has(word)) ? running : label
    if (topic && topic !== distanceOnFoot) yield { topic, found }
  }
}
