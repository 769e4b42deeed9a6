import { distanceTopic, type Topic, topicLexicon } from '../words/topics.ts'

/** Words that show that somebody covered a distance in another way than by running. */
const OTHER_TRANSPORT = new Set(
  `drove drive driving car bus train bike bicycle cycled cycling ride rode walk walked hike hiked hiking swim swam flight motorway
    gefahren auto bahn zug rad radern fahrrad radtour spaziert spaziergang gewandert wanderung geschwommen
    voiture velo marche randonnee balade nage`.split(/\s+/),
)
const runningTopic = topicLexicon.labelsIn('running').values().next().value

/**
 * Yields the topics of a text. A distance such as "5 km" counts as running, unless the text mentions another way to
 * travel.
 */
export function* findTopics(words: string[]): Generator<{ topic: Topic; found: string }> {
  for (const { label, found } of topicLexicon.find(words)) {
    const topic = label === distanceTopic ? findTopicOfDistance(words) : label
    if (topic) yield { topic, found }
  }
}

const findTopicOfDistance = (words: string[]) => (words.some((word) => OTHER_TRANSPORT.has(word)) ? null : runningTopic)
