import { blockToNode } from '@blocknote/core'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import type { EntryBlock } from '#shared/entry-document.ts'
import { type JournalKitEditor, journalEditorSchema } from './schema.ts'

/**
 * Shows what others wrote under the hands of somebody who is writing: only what differs is replaced, so that the cursor
 * stays where it is, and none of it can be undone as if it had been typed here. False when the editor can't show it.
 */
export function takeText(editor: JournalKitEditor, text: EntryBlock[]): boolean {
  const create = (block: object) => blockToNode(block, editor.pmSchema, journalEditorSchema.styleSchema)
  let blocks: Node[]
  try {
    blocks = text.length > 0 ? text.map(create) : [create({ type: 'paragraph' })]
  } catch {
    return false // made by a newer version
  }
  editor.transact((step) => {
    if (step.doc.firstChild) replaceBlocks(step, step.doc.firstChild, 0, blocks)
    step.setMeta('addToHistory', false)
  })
  return true
}

/** Of one group: the day itself, or what is nested in a block. Works from the end, so that the places before stay right. */
function replaceBlocks(step: Transaction, group: Node, groupStart: number, blocks: readonly Node[]) {
  const present: { block: Node; start: number }[] = []
  group.forEach((block, offset) => void present.push({ block, start: groupStart + 1 + offset }))
  const end = groupStart + 1 + group.content.size

  let last = present.length
  let waiting: Node[] = []
  const fillGap = (first: number) => {
    const [from, to] = [present[first]?.start ?? end, present[last]?.start ?? end]
    if (from < to || waiting.length > 0) step.replaceWith(from, to, waiting)
    waiting = []
  }
  for (const block of blocks.toReversed()) {
    const index = present.findLastIndex((other, index) => index < last && other.block.attrs.id === block.attrs.id)
    const place = present[index]
    if (!place) {
      waiting.unshift(block)
      continue
    }
    fillGap(index + 1)
    replaceInside(step, place.block, place.start, block)
    last = index
  }
  fillGap(0)
}

/** A block holds its own text, and perhaps a group of blocks that are nested in it. */
function replaceInside(step: Transaction, present: Node, start: number, block: Node) {
  const [words, nested] = [present.firstChild, present.maybeChild(1)]
  const [newWords, newNested] = [block.firstChild, block.maybeChild(1)]
  if (!words || !newWords) return
  const wordsEnd = start + 1 + words.nodeSize
  if (nested && newNested) replaceBlocks(step, nested, wordsEnd, newNested.children)
  else if (nested) step.delete(wordsEnd, wordsEnd + nested.nodeSize)
  else if (newNested) step.insert(wordsEnd, newNested)
  replaceWords(step, words, start + 1, newWords)
}

function replaceWords(step: Transaction, present: Node, start: number, words: Node) {
  if (!present.sameMarkup(words)) return void step.replaceWith(start, start + present.nodeSize, words)
  const from = present.content.findDiffStart(words.content)
  const ends = present.content.findDiffEnd(words.content)
  if (from === null || !ends) return
  // Where a letter is doubled, both searches claim it.
  const overlap = Math.max(0, from - Math.min(ends.a, ends.b))
  step.replace(start + 1 + from, start + 1 + ends.a + overlap, words.slice(from, ends.b + overlap))
}
