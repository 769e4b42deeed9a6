import { expect, test } from 'vitest'
import { findHighlightRanges } from './highlight.ts'

test.each([
  ['Café au lait', 'cafe', ['Café']],
  ['In İstanbul, kafe', 'KAFE ist a', ['İst', 'kafe']],
  ['Le pont de NÎMES', 'nimes', ['NÎMES']],
  ['Λύκος ΛΎΚΟΣ', 'λυκος', ['Λύκος', 'ΛΎΚΟΣ']],
  ['दोस्त दस', 'दोस्त', ['दोस्त']],
  ['한국어 한글', '하', ['한', '한']],
  ['Cafe\u0301 🌊 sea', 'café sea', ['Cafe\u0301', 'sea']],
  ['lakeside', 'lake kes', ['lakes']],
  ['anything', ' a ', []],
])('in "%s", the search "%s" highlights %j', (text, query, highlighted) => {
  expect(findHighlightRanges(text, query).map(({ start, end }) => text.slice(start, end))).toEqual(highlighted)
})
