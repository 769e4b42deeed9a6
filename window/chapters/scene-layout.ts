/** How a scene stands on the page. Its month and its text decide, so it looks the same on every visit and every device. */

import { type SynthesisPeriod, synthesisPeriodJobKey } from '#shared/synthesis.ts'
import { fnv1a32 } from './hash.ts'

type QuoteLayout = 'side_quote' | 'top_quote' | 'center_quote'
export type TimelineOrientation = 'horizontal' | 'vertical'

const LONG_SCENE_LENGTH = 1000

export function isLongScene(paragraphs: string[]): boolean {
  return paragraphs.reduce((length, paragraph) => length + paragraph.trim().length, 0) >= LONG_SCENE_LENGTH
}

/** Of a scene with a quotation. */
export function chapterSceneLayout(period: SynthesisPeriod, sceneIndex: number, paragraphs: string[]): QuoteLayout {
  if (!isLongScene(paragraphs)) return 'side_quote'
  return isEven(period, sceneIndex) ? 'center_quote' : 'top_quote'
}

export function chapterSceneTimelineOrientation(period: SynthesisPeriod, sceneIndex: number): TimelineOrientation {
  return isEven(period, sceneIndex) ? 'horizontal' : 'vertical'
}

const isEven = (period: SynthesisPeriod, sceneIndex: number) =>
  fnv1a32(`${synthesisPeriodJobKey(period)}:${sceneIndex}`) % 2 === 0
