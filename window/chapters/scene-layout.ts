/** Chooses the layout of a scene. It is derived from the month and the text, so it is the same on every device. */

import { type SynthesisPeriod, synthesisPeriodJobKey } from '#shared/synthesis.ts'
import { fnv1a32 } from './hash.ts'

type QuoteLayout = 'side_quote' | 'top_quote' | 'center_quote'
export type TimelineOrientation = 'horizontal' | 'vertical'

const LONG_SCENE_LENGTH = 1000

export function isLongScene(paragraphs: string[]): boolean {
  const textLength = paragraphs.reduce((sum, paragraph) => sum + paragraph.trim().length, 0)
  return textLength >= LONG_SCENE_LENGTH
}

/** Returns where the quotation of a scene is shown. */
export function chapterSceneLayout(period: SynthesisPeriod, sceneIndex: number, paragraphs: string[]): QuoteLayout {
  if (!isLongScene(paragraphs)) return 'side_quote'
  return hasEvenHash(period, sceneIndex) ? 'center_quote' : 'top_quote'
}

export function chapterSceneTimelineOrientation(period: SynthesisPeriod, sceneIndex: number): TimelineOrientation {
  return hasEvenHash(period, sceneIndex) ? 'horizontal' : 'vertical'
}

const hasEvenHash = (period: SynthesisPeriod, sceneIndex: number) =>
  fnv1a32(`${synthesisPeriodJobKey(period)}:${sceneIndex}`) % 2 === 0
