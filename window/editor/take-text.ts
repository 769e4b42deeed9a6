import { blockToNode, getBlockInfoFromSelection, getNodeById } from '@blocknote/core'
import type { Node } from '@tiptap/pm/model'
import { Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EntryBlock } from '#shared/entry-document.ts'
import { writeOnAfter } from './corrections/textless-blocks.ts'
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
    const cursor = step.selection instanceof TextSelection ? getBlockInfoFromSelection(step).bnBlock : null
    const place = step.selection.head
    if (step.doc.firstChild) replaceBlocks(step, step.doc.firstChild, 0, blocks)
    if (cursor) stayInText(editor, step, cursor.node.attrs.id, place, place - cursor.beforePos)
    step.setMeta('addToHistory', false)
  })
  return true
}

/**
 * Where the block with the cursor is gone, the editor kit takes whatever comes next. That can be a photo, which would be
 * selected then, and the next key would delete it.
 */
function stayInText(editor: JournalKitEditor, step: Transaction, blockId: string, place: number, offset: number) {
  const isInText = step.selection instanceof TextSelection
  if (isInText && getBlockInfoFromSelection(step).bnBlock.node.attrs.id === blockId) return
  const moved = getNodeById(blockId, step.doc)
  const near = moved ? moved.posBeforeNode + Math.min(offset, moved.node.nodeSize - 1) : step.mapping.map(place)
  const $near = step.doc.resolve(near)
  const words = Selection.findFrom($near, -1, true) ?? Selection.findFrom($near, 1, true)
  if (words) step.setSelection(words)
  else writeOnAfter(editor, editor.document.at(-1)?.id ?? '')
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
  replaceContent(step, words, start + 1, newWords)
}

/** Of a paragraph the letters that differ; of a table its rows, of a row its cells, of a cell its paragraphs. */
function replaceContent(step: Transaction, present: Node, start: number, wanted: Node) {
  if (present.eq(wanted)) return
  const { type, attrs } = wanted
  if (present.type === type) {
    for (const [name, value] of Object.entries(attrs)) {
      if (present.attrs[name] !== value) step.setNodeAttribute(start, name, value)
    }
  } else if (!present.isLeaf && !wanted.isLeaf && type.validContent(present.content)) {
    step.setNodeMarkup(start, type, attrs)
  } else return void step.replaceWith(start, start + present.nodeSize, wanted)
  if (wanted.inlineContent) replaceLetters(step, present, start + 1, wanted)
  else replaceParts(step, present, start + 1, wanted)
}

function replaceLetters(step: Transaction, present: Node, start: number, wanted: Node) {
  const from = present.content.findDiffStart(wanted.content)
  const ends = present.content.findDiffEnd(wanted.content)
  if (from === null || !ends) return
  // Where a letter is doubled, both searches claim it.
  const overlap = Math.max(0, from - Math.min(ends.a, ends.b))
  step.replace(start + from, start + ends.a + overlap, wanted.slice(from, ends.b + overlap))
}

/** One by one, since a change that reached over the edge of a cell would tear the table apart. */
function replaceParts(step: Transaction, present: Node, start: number, wanted: Node) {
  const [now, next] = [[...present.children], [...wanted.children]]
  // Rows that were added or taken out stand between those that stay.
  const isSame = (index: number) => now.at(index)?.eq(next.at(index) ?? present)
  while (isSame(-1)) void [now.pop(), next.pop()]
  const end = start + now.reduce((size, part) => size + part.nodeSize, 0)
  while (isSame(0)) void [now.shift(), next.shift()]

  const shared = Math.min(now.length, next.length)
  let place = end
  for (const part of now.splice(shared)) place -= part.nodeSize
  if (place < end || next.length > shared) step.replaceWith(place, end, next.slice(shared))
  for (const [index, part] of [...now.entries()].toReversed()) {
    place -= part.nodeSize
    replaceContent(step, part, place, next[index] as Node)
  }
}
