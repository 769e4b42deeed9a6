import { blockToNode, getBlockInfoFromSelection, getNodeById } from '@blocknote/core'
import type { Node } from '@tiptap/pm/model'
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
    if (topGroup) replaceBlocks(transaction, placeNode(topGroup, 0), newBlocks)
    if (cursor) keepCursorInText(editor, transaction, cursor)
    transaction.setMeta('addToHistory', false)
  })
  return true
}

/** Returns null if the text contains blocks of a newer version. */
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

/** Returns null if the cursor isn't in text, but an image or divider is selected. */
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
  if (findCursor(transaction)?.blockId === cursor.blockId) return
  const movedBlock = getNodeById(cursor.blockId, transaction.doc)
  const newPosition = movedBlock
    ? movedBlock.posBeforeNode + Math.min(cursor.offsetInBlock, movedBlock.node.nodeSize - 1)
    : transaction.mapping.map(cursor.position)
  const $newPosition = transaction.doc.resolve(newPosition)
  const textSelection = Selection.findFrom($newPosition, -1, true) ?? Selection.findFrom($newPosition, 1, true)
  if (textSelection) transaction.setSelection(textSelection)
  else moveCursorAfterBlock(editor, editor.document.at(-1)?.id ?? '')
}

/** A node with the positions before and after it. */
interface PlacedNode {
  node: Node
  start: number
  end: number
}

const placeNode = (node: Node, start: number): PlacedNode => ({ node, start, end: start + node.nodeSize })

function getChildren({ node: parent, start }: PlacedNode): PlacedNode[] {
  const children: PlacedNode[] = []
  parent.forEach((child, offset) => {
    children.push(placeNode(child, start + 1 + offset))
  })
  return children
}

/**
 * Replaces the blocks of one group: the whole document, or the blocks that are nested in another block. Works
 * backwards, so that the positions before each change stay valid.
 */
function replaceBlocks(transaction: Transaction, group: PlacedNode, newBlocks: readonly Node[]): void {
  const blocks = getChildren(group)
  let addedBlocks: Node[] = []
  let nextKeptIndex = blocks.length
  /** Replaces all blocks from this index to the next block that is kept. */
  const replaceBlocksFrom = (index: number) => {
    const start = blocks[index]?.start ?? group.end - 1
    const end = blocks[nextKeptIndex]?.start ?? group.end - 1
    if (start < end || addedBlocks.length > 0) transaction.replaceWith(start, end, addedBlocks)
    addedBlocks = []
  }

  for (const newBlock of newBlocks.toReversed()) {
    const index = blocks.slice(0, nextKeptIndex).findLastIndex(({ node }) => node.attrs.id === newBlock.attrs.id)
    const keptBlock = blocks[index]
    if (keptBlock) {
      replaceBlocksFrom(index + 1)
      replaceBlockContent(transaction, keptBlock, newBlock)
      nextKeptIndex = index
    } else {
      addedBlocks.unshift(newBlock)
    }
  }
  replaceBlocksFrom(0)
}

/** Replaces the content of a block: its own text, and the group of blocks that are nested in it. */
function replaceBlockContent(transaction: Transaction, block: PlacedNode, newBlock: Node): void {
  const [text, nestedGroup] = getChildren(block)
  const [newText, newNestedGroup] = newBlock.children
  if (!text || !newText) return
  if (nestedGroup && newNestedGroup) replaceBlocks(transaction, nestedGroup, newNestedGroup.children)
  else if (nestedGroup) transaction.delete(nestedGroup.start, nestedGroup.end)
  else if (newNestedGroup) transaction.insert(text.end, newNestedGroup)
  replaceNode(transaction, text, newText)
}

/**
 * Replaces the differences between two nodes: the letters of a paragraph, the rows of a table, the cells of a row or
 * the paragraphs of a cell.
 */
function replaceNode(transaction: Transaction, current: PlacedNode, newNode: Node): void {
  const { node, start, end } = current
  if (node.eq(newNode)) return
  const hasSameType = node.type === newNode.type
  const canKeepNode = hasSameType || (!node.isLeaf && !newNode.isLeaf && newNode.type.validContent(node.content))
  if (!canKeepNode) {
    transaction.replaceWith(start, end, newNode)
    return
  }
  if (hasSameType) replaceAttributes(transaction, current, newNode)
  else transaction.setNodeMarkup(start, newNode.type, newNode.attrs)
  if (newNode.inlineContent) replaceInlineContent(transaction, current, newNode)
  else replaceTableParts(transaction, current, newNode)
}

function replaceAttributes(transaction: Transaction, { node, start }: PlacedNode, newNode: Node): void {
  for (const [name, value] of Object.entries(newNode.attrs)) {
    if (node.attrs[name] !== value) transaction.setNodeAttribute(start, name, value)
  }
}

function replaceInlineContent(transaction: Transaction, { node, start }: PlacedNode, newNode: Node): void {
  const differenceStart = node.content.findDiffStart(newNode.content)
  const differenceEnd = node.content.findDiffEnd(newNode.content) // `a` is the end in the old node, `b` in the new one
  if (differenceStart === null || !differenceEnd) return
  // When "al" becomes "all", both searches match the old "l". Count it only once.
  const overlap = Math.max(0, differenceStart - Math.min(differenceEnd.a, differenceEnd.b))
  const newContent = newNode.slice(differenceStart, differenceEnd.b + overlap)
  const contentStart = start + 1
  transaction.replace(contentStart + differenceStart, contentStart + differenceEnd.a + overlap, newContent)
}

/** Replaces the parts of a table one by one, since a change across the edge of a cell would break the table. */
function replaceTableParts(transaction: Transaction, parent: PlacedNode, newParent: Node): void {
  const parts = getChildren(parent)
  const newParts = [...newParent.children]
  let end = parent.end - 1
  // Skip unchanged parts at both ends. Added or removed rows are between them.
  while (isUnchanged(parts.at(-1), newParts.at(-1))) {
    end = parts.pop()?.start ?? end
    newParts.pop()
  }
  while (isUnchanged(parts[0], newParts[0])) {
    parts.shift()
    newParts.shift()
  }

  // Work backwards, so that the positions before each change stay valid.
  const keptParts = parts.slice(0, newParts.length)
  const addedParts = newParts.slice(parts.length)
  const removedStart = parts[keptParts.length]?.start ?? end
  if (removedStart < end || addedParts.length > 0) transaction.replaceWith(removedStart, end, addedParts)
  for (const [index, part] of [...keptParts.entries()].toReversed()) {
    replaceNode(transaction, part, newParts[index] as Node)
  }
}

const isUnchanged = (part: PlacedNode | undefined, newPart: Node | undefined) =>
  part !== undefined && newPart !== undefined && part.node.eq(newPart)
