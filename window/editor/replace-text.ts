import { blockToNode, getBlockInfoFromSelection, getNodeById } from '@blocknote/core'
import type { Node } from '@tiptap/pm/model'
import { Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EntryBlock } from '#shared/entry-document.ts'
import { moveCursorAfter } from './corrections/textless-blocks.ts'
import { type JournalBlockNoteEditor, journalEditorSchema } from './schema.ts'

/**
 * Replaces the editor's text, for example after a change on another device, while the user may be typing. It replaces
 * only the differences, so that the cursor stays in place, and adds nothing to the undo history. Returns false if the
 * editor can't show the text.
 */
export function replaceText(editor: JournalBlockNoteEditor, text: EntryBlock[]): boolean {
  const createNode = (block: object) => blockToNode(block, editor.pmSchema, journalEditorSchema.styleSchema)
  let blocks: Node[]
  try {
    blocks = text.length > 0 ? text.map(createNode) : [createNode({ type: 'paragraph' })]
  } catch {
    return false // contains blocks of a newer version
  }
  editor.transact((transaction) => {
    const { doc, selection } = transaction
    const cursorBlock = selection instanceof TextSelection ? getBlockInfoFromSelection(transaction).bnBlock : null
    if (doc.firstChild) replaceBlocks(transaction, doc.firstChild, 0, blocks)
    if (cursorBlock) {
      const offsetInBlock = selection.head - cursorBlock.beforePos
      keepCursorInText(editor, transaction, cursorBlock.node.attrs.id, selection.head, offsetInBlock)
    }
    transaction.setMeta('addToHistory', false)
  })
  return true
}

/**
 * Puts the cursor back into text. If the block with the cursor is removed, ProseMirror selects the next block. That can
 * be an image, which the next keystroke would then delete.
 */
function keepCursorInText(
  editor: JournalBlockNoteEditor,
  transaction: Transaction,
  blockId: string,
  cursorPosition: number,
  offsetInBlock: number,
) {
  const isInText = transaction.selection instanceof TextSelection
  if (isInText && getBlockInfoFromSelection(transaction).bnBlock.node.attrs.id === blockId) return
  const movedBlock = getNodeById(blockId, transaction.doc)
  const newPosition = movedBlock
    ? movedBlock.posBeforeNode + Math.min(offsetInBlock, movedBlock.node.nodeSize - 1)
    : transaction.mapping.map(cursorPosition)
  const $newPosition = transaction.doc.resolve(newPosition)
  const textSelection = Selection.findFrom($newPosition, -1, true) ?? Selection.findFrom($newPosition, 1, true)
  if (textSelection) transaction.setSelection(textSelection)
  else moveCursorAfter(editor, editor.document.at(-1)?.id ?? '')
}

/**
 * Replaces the blocks of one group: the whole document, or the blocks that are nested in another block. Works
 * backwards, so that the positions before each change stay valid.
 */
function replaceBlocks(transaction: Transaction, group: Node, groupStart: number, blocks: readonly Node[]) {
  const currentBlocks: { block: Node; start: number }[] = []
  group.forEach((block, offset) => void currentBlocks.push({ block, start: groupStart + 1 + offset }))
  const end = groupStart + 1 + group.content.size

  let nextIndex = currentBlocks.length
  let newBlocks: Node[] = []
  const fillGap = (first: number) => {
    const [from, to] = [currentBlocks[first]?.start ?? end, currentBlocks[nextIndex]?.start ?? end]
    if (from < to || newBlocks.length > 0) transaction.replaceWith(from, to, newBlocks)
    newBlocks = []
  }
  for (const block of blocks.toReversed()) {
    const index = currentBlocks.findLastIndex(
      (other, index) => index < nextIndex && other.block.attrs.id === block.attrs.id,
    )
    const current = currentBlocks[index]
    if (!current) {
      newBlocks.unshift(block)
      continue
    }
    fillGap(index + 1)
    replaceBlock(transaction, current.block, current.start, block)
    nextIndex = index
  }
  fillGap(0)
}

/** Replaces the content of a block: its own text, and the group of blocks that are nested in it. */
function replaceBlock(transaction: Transaction, current: Node, start: number, wanted: Node) {
  const [text, nested] = [current.firstChild, current.maybeChild(1)]
  const [newText, newNested] = [wanted.firstChild, wanted.maybeChild(1)]
  if (!text || !newText) return
  const textEnd = start + 1 + text.nodeSize
  if (nested && newNested) replaceBlocks(transaction, nested, textEnd, newNested.children)
  else if (nested) transaction.delete(textEnd, textEnd + nested.nodeSize)
  else if (newNested) transaction.insert(textEnd, newNested)
  replaceNode(transaction, text, start + 1, newText)
}

/**
 * Replaces the differences between two nodes: the letters of a paragraph, the rows of a table, the cells of a row or
 * the paragraphs of a cell.
 */
function replaceNode(transaction: Transaction, current: Node, start: number, wanted: Node) {
  if (current.eq(wanted)) return
  const { type, attrs } = wanted
  if (current.type === type) {
    for (const [name, value] of Object.entries(attrs)) {
      if (current.attrs[name] !== value) transaction.setNodeAttribute(start, name, value)
    }
  } else if (!current.isLeaf && !wanted.isLeaf && type.validContent(current.content)) {
    transaction.setNodeMarkup(start, type, attrs)
  } else return void transaction.replaceWith(start, start + current.nodeSize, wanted)
  if (wanted.inlineContent) replaceInlineContent(transaction, current, start + 1, wanted)
  else replaceTableParts(transaction, current, start + 1, wanted)
}

function replaceInlineContent(transaction: Transaction, current: Node, start: number, wanted: Node) {
  const from = current.content.findDiffStart(wanted.content)
  const ends = current.content.findDiffEnd(wanted.content)
  if (from === null || !ends) return
  // When "al" becomes "all", both searches match the old "l". Count it only once.
  const overlap = Math.max(0, from - Math.min(ends.a, ends.b))
  transaction.replace(start + from, start + ends.a + overlap, wanted.slice(from, ends.b + overlap))
}

/** Replaces the parts of a table one by one, since a change across the edge of a cell would break the table. */
function replaceTableParts(transaction: Transaction, current: Node, start: number, wanted: Node) {
  const currentParts = [...current.children]
  const wantedParts = [...wanted.children]
  const isUnchanged = (index: number) => {
    const wantedPart = wantedParts.at(index)
    return wantedPart !== undefined && currentParts.at(index)?.eq(wantedPart)
  }
  // Skip unchanged parts at both ends. Added or removed rows are between them.
  while (isUnchanged(-1)) {
    currentParts.pop()
    wantedParts.pop()
  }
  const end = start + currentParts.reduce((size, part) => size + part.nodeSize, 0)
  while (isUnchanged(0)) {
    currentParts.shift()
    wantedParts.shift()
  }

  const sharedCount = Math.min(currentParts.length, wantedParts.length)
  const removedParts = currentParts.splice(sharedCount)
  const addedParts = wantedParts.slice(sharedCount)
  // Work backwards, so that the positions before each change stay valid.
  let position = end
  for (const part of removedParts) position -= part.nodeSize
  if (removedParts.length > 0 || addedParts.length > 0) transaction.replaceWith(position, end, addedParts)
  for (const [index, part] of [...currentParts.entries()].toReversed()) {
    position -= part.nodeSize
    replaceNode(transaction, part, position, wantedParts[index] as Node)
  }
}
