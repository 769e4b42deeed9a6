import { blockToNode, getBlockInfoFromSelection, getNodeById } from '@blocknote/core'
import type { Fragment, Node } from '@tiptap/pm/model'
import { Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EntryBlock } from '#shared/entry-document.ts'
import { moveCursorAfterBlock } from './corrections/textless-blocks.ts'
import { type JournalBlockNoteEditor, journalEditorSchema } from './schema.ts'

/**
 * Replaces the editor's text, for example after a change on another device, while the user may be typing. It replaces
 * only the differences, so that the cursor stays in place, and adds nothing to the undo history. Returns false if the
 * editor can't show the text.
 */
export function replaceEditorText(editor: JournalBlockNoteEditor, text: EntryBlock[]): boolean {
  const newBlocks = createBlockNodes(editor, text)
  if (!newBlocks) return false
  editor.transact((transaction) => {
    const cursor = findCursor(transaction)
    const topGroup = transaction.doc.firstChild
    if (topGroup) replaceBlocks(transaction, atPosition(0, topGroup), newBlocks)
    if (cursor) keepCursorInText(editor, transaction, cursor)
    transaction.setMeta('addToHistory', false)
  })
  return true
}

/** Returns null if the text contains blocks that only a newer version of the application knows. */
function createBlockNodes(editor: JournalBlockNoteEditor, text: EntryBlock[]): Node[] | null {
  const blocks: object[] = text.length > 0 ? text : [{ type: 'paragraph' }]
  try {
    return blocks.map((block) => blockToNode(block, editor.pmSchema, journalEditorSchema.styleSchema))
  } catch {
    return null
  }
}

interface Cursor {
  position: number
  blockId: string
  offsetInBlock: number
}

/** Returns null if an image or divider is selected instead of text. */
function findCursor(transaction: Transaction): Cursor | null {
  const { selection } = transaction
  if (!(selection instanceof TextSelection)) return null
  const { node, beforePos } = getBlockInfoFromSelection(transaction).bnBlock
  return { position: selection.head, blockId: node.attrs.id, offsetInBlock: selection.head - beforePos }
}

/**
 * Puts the cursor back into text. If the block with the cursor is removed, ProseMirror selects the next block. That can
 * be an image, which the next keystroke would then delete.
 */
function keepCursorInText(editor: JournalBlockNoteEditor, transaction: Transaction, cursor: Cursor): void {
  const isStillInBlock = findCursor(transaction)?.blockId === cursor.blockId
  if (isStillInBlock) return
  const $newPosition = transaction.doc.resolve(findNewPosition(transaction, cursor))
  const nearestText = Selection.findFrom($newPosition, -1, true) ?? Selection.findFrom($newPosition, 1, true)
  if (nearestText) transaction.setSelection(nearestText)
  else moveCursorAfterBlock(editor, editor.document.at(-1)?.id ?? '')
}

/**
 * Returns the cursor's new position. If the cursor's block still exists, this is the same place in the block. Otherwise
 * it is the place where the block was.
 */
function findNewPosition(transaction: Transaction, cursor: Cursor): number {
  const block = getNodeById(cursor.blockId, transaction.doc)
  if (!block) return transaction.mapping.map(cursor.position)
  return block.posBeforeNode + Math.min(cursor.offsetInBlock, block.node.nodeSize - 1)
}

/** A node with the positions before and after it. */
interface PositionedNode {
  node: Node
  start: number
  end: number
}

const atPosition = (start: number, node: Node): PositionedNode => ({ node, start, end: start + node.nodeSize })

function getChildren({ node: parent, start }: PositionedNode): PositionedNode[] {
  const children: PositionedNode[] = []
  const contentStart = start + 1
  parent.forEach((child, offset) => {
    children.push(atPosition(contentStart + offset, child))
  })
  return children
}

/**
 * Replaces the blocks of one group: the whole document, or the blocks that are nested in another block. Works
 * backwards, so that the positions before each change stay valid.
 */
function replaceBlocks(transaction: Transaction, group: PositionedNode, newBlocks: readonly Node[]): void {
  const remainingBlocks = getChildren(group)
  let remainingEnd = group.end - 1 // everything after this position has been replaced
  let addedBlocks: Node[] = []
  for (const newBlock of newBlocks.toReversed()) {
    const index = remainingBlocks.findLastIndex(({ node }) => node.attrs.id === newBlock.attrs.id)
    const keptBlock = remainingBlocks[index]
    if (!keptBlock) {
      addedBlocks.unshift(newBlock)
      continue
    }
    replaceRange(transaction, keptBlock.end, remainingEnd, addedBlocks)
    replaceBlockContent(transaction, keptBlock, newBlock)
    remainingBlocks.splice(index)
    remainingEnd = keptBlock.start
    addedBlocks = []
  }
  replaceRange(transaction, group.start + 1, remainingEnd, addedBlocks)
}

function replaceRange(transaction: Transaction, start: number, end: number, newNodes: Node[]): void {
  const hasChanged = start < end || newNodes.length > 0
  if (hasChanged) transaction.replaceWith(start, end, newNodes)
}

/** Replaces the content of a block: its own text, and the group of blocks that are nested in it. */
function replaceBlockContent(transaction: Transaction, block: PositionedNode, newBlock: Node): void {
  const [text, nestedGroup] = getChildren(block)
  const [newText, newNestedGroup] = newBlock.children
  if (!text || !newText) return
  if (nestedGroup && newNestedGroup) replaceBlocks(transaction, nestedGroup, newNestedGroup.children)
  else if (nestedGroup) transaction.delete(nestedGroup.start, nestedGroup.end)
  else if (newNestedGroup) transaction.insert(text.end, newNestedGroup)
  replaceNode(transaction, text, newText)
}

/**
 * Changes the current node into the new one, and replaces only what differs: letters of a paragraph, rows of a table,
 * cells of a row or paragraphs of a cell.
 */
function replaceNode(transaction: Transaction, current: PositionedNode, newNode: Node): void {
  const { node, start, end } = current
  if (node.eq(newNode)) return
  if (!canKeepContent(node, newNode)) {
    transaction.replaceWith(start, end, newNode)
    return
  }
  if (node.type === newNode.type) replaceAttributes(transaction, current, newNode)
  else transaction.setNodeMarkup(start, newNode.type, newNode.attrs)
  if (newNode.inlineContent) replaceInlineContent(transaction, current, newNode)
  else replaceTableParts(transaction, current, newNode)
}

/** Whether `node` can be changed into `newNode` without replacing its content. */
function canKeepContent(node: Node, newNode: Node): boolean {
  if (node.type === newNode.type) return true
  return !node.isLeaf && !newNode.isLeaf && newNode.type.validContent(node.content)
}

function replaceAttributes(transaction: Transaction, { node, start }: PositionedNode, newNode: Node): void {
  for (const [name, value] of Object.entries(newNode.attrs)) {
    if (node.attrs[name] !== value) transaction.setNodeAttribute(start, name, value)
  }
}

function replaceInlineContent(transaction: Transaction, { node, start }: PositionedNode, newNode: Node): void {
  const change = findChangedRange(node.content, newNode.content)
  if (!change) return
  const contentStart = start + 1
  const newContent = newNode.slice(change.start, change.newEnd)
  transaction.replace(contentStart + change.start, contentStart + change.oldEnd, newContent)
}

/** Returns the range in which the contents differ, or null if they are equal. */
function findChangedRange(oldContent: Fragment, newContent: Fragment) {
  const start = oldContent.findDiffStart(newContent)
  const ends = oldContent.findDiffEnd(newContent)
  if (start === null || !ends) return null
  // The unchanged start and the unchanged end can overlap: when "al" becomes "all", the old "l" belongs to both. Count
  // it only once.
  const overlap = Math.max(0, start - Math.min(ends.a, ends.b))
  return { start, oldEnd: ends.a + overlap, newEnd: ends.b + overlap }
}

/** Replaces the parts of a table one by one, since a change across the edge of a cell would break the table. */
function replaceTableParts(transaction: Transaction, parent: PositionedNode, newParent: Node): void {
  const { parts, newParts, end } = findChangedParts(parent, newParent)
  const keptParts = parts.slice(0, newParts.length)
  const addedParts = newParts.slice(parts.length)
  const removedStart = parts[keptParts.length]?.start ?? end
  // Work backwards, so that the positions before each change stay valid.
  replaceRange(transaction, removedStart, end, addedParts)
  for (const [index, part] of [...keptParts.entries()].toReversed()) {
    replaceNode(transaction, part, newParts[index] as Node)
  }
}

/**
 * Compares the parts of a table (its rows or cells) with the new ones. Returns the old and the new parts without the
 * unchanged ones at the start and end. Also returns the position where the remaining old parts end.
 */
function findChangedParts(parent: PositionedNode, newParent: Node) {
  const parts = getChildren(parent)
  const newParts = [...newParent.children]
  while (isUnchanged(parts.at(-1), newParts.at(-1))) {
    parts.pop()
    newParts.pop()
  }
  const end = parts.at(-1)?.end ?? parent.start + 1
  while (isUnchanged(parts[0], newParts[0])) {
    parts.shift()
    newParts.shift()
  }
  return { parts, newParts, end }
}

const isUnchanged = (part: PositionedNode | undefined, newPart: Node | undefined) =>
  part !== undefined && newPart !== undefined && part.node.eq(newPart)
