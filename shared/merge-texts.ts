/**
 * Merges two versions of a day's text, so that nothing is lost that the user wrote in either of them.
 *
 * The editor gives each block a permanent id, so each block is compared with the block of the same id. The order of the
 * blocks comes from the newer text. A block that only the older text has is inserted at its old place. If the newer
 * text has added blocks at this place, they come first, so that the added lines of the two texts aren't mixed.
 */

import { type EntryBlock, walkBlocks } from './entry-document.ts'

type BlocksById = Map<string, EntryBlock>
type Values = Record<string, unknown>

/**
 * The values of a block that the user has written or chosen. If the two texts have changed the same value in different
 * ways, the merged text contains both versions of the block, unless one version only adds words to the end of the
 * other.
 */
const USER_CONTENT = ['content', 'url', 'caption', 'checked']

/**
 * Merges two texts. `common` is the last version that both are based on, or null if it isn't known. Without it, a block
 * that was deleted in one text looks like a block that was added in the other.
 */
export function mergeTexts(common: EntryBlock[] | null, newer: EntryBlock[], older: EntryBlock[]): EntryBlock[] {
  return mergeBlockTrees(withUniqueIds(common ?? []), withUniqueIds(newer), withUniqueIds(older))
}

/**
 * Gives each block a unique id. Texts that weren't written in the editor can have blocks without an id, or with the
 * same id. Their new id is a hash of their content, so that the same block gets the same id in all versions.
 */
function withUniqueIds(blocks: EntryBlock[], usedIds = new Set<string>()): EntryBlock[] {
  return blocks.map((block) => {
    let { id } = block
    for (let count = 0; !id || usedIds.has(id); count++) id = `${hashBlock(block)}-${count}`
    usedIds.add(id)
    return { ...block, id, children: withUniqueIds(childrenOf(block), usedIds) }
  })
}

function mergeBlockTrees(common: EntryBlock[], newer: EntryBlock[], older: EntryBlock[]): EntryBlock[] {
  const merge = mergeBlocks(indexById(common), indexById(newer), indexById(older))
  return mergeLists(merge, newer, older)
}

interface MergedBlocks {
  newerBlocks: BlocksById
  olderBlocks: BlocksById
  /** All blocks of the merged text, but without their order. */
  mergedBlocks: BlocksById
  /**
   * If two versions of a block can't be merged, the merged text also gets a copy of the older version. This map
   * contains these copies by the id of the original block. Each copy has a new id.
   */
  copies: BlocksById
}

/** Merges two lists of blocks: the top level of both texts, or the children of the same block. */
function mergeLists(merge: MergedBlocks, newerList: EntryBlock[], olderList: EntryBlock[]): EntryBlock[] {
  const { addedBefore, addedAtEnd } = groupAddedBlocks(merge, newerList, olderList)
  const mergedList = newerList.flatMap((block) => {
    const id = idOf(block)
    const children = mergeLists(merge, childrenOf(block), childrenOf(merge.olderBlocks.get(id)))
    return [...(addedBefore.get(id) ?? []), ...blockOrChildren(merge.mergedBlocks.get(id), children)]
  })
  return [...mergedList, ...addedAtEnd]
}

/**
 * Finds the blocks that the merged list takes over from the older text, and their places. `addedBefore` contains the
 * blocks that belong before a block of the newer text, by the id of that block. `addedAtEnd` contains the blocks for
 * the end of the list.
 */
function groupAddedBlocks(merge: MergedBlocks, newerList: EntryBlock[], olderList: EntryBlock[]) {
  const newerIds = new Set(newerList.map(idOf))
  const addedBefore = new Map<string, EntryBlock[]>()
  let added: EntryBlock[] = []
  for (const block of olderList) {
    if (newerIds.has(idOf(block))) {
      addedBefore.set(idOf(block), added)
      added = []
    }
    added.push(...findAddedBlocks(merge, block))
  }
  return { addedBefore, addedAtEnd: added }
}

/**
 * Returns what the merged text takes over from a block of the older text. If both texts have this block, this is
 * normally nothing, because its two versions have been merged. If they couldn't be merged, it is a copy of the older
 * version, with an id of its own.
 */
function findAddedBlocks(merge: MergedBlocks, block: EntryBlock): EntryBlock[] {
  const { newerBlocks, mergedBlocks, copies } = merge
  const id = idOf(block)
  const isInBothTexts = newerBlocks.has(id)
  if (isInBothTexts) return blockOrChildren(mergedBlocks.get(idOf(copies.get(id))), [])
  const addedChildren = childrenOf(block).flatMap((child) => findAddedBlocks(merge, child))
  return blockOrChildren(mergedBlocks.get(id), addedChildren)
}

/** Merges the blocks of the newer and the older text. `mergeLists` then puts the merged blocks in order. */
function mergeBlocks(commonBlocks: BlocksById, newerBlocks: BlocksById, olderBlocks: BlocksById): MergedBlocks {
  const { mergedBlocks, copies } = mergeSharedBlocks(commonBlocks, newerBlocks, olderBlocks)
  const onlyInNewer = findNewBlocks(newerBlocks, olderBlocks, commonBlocks)
  const onlyInOlder = findNewBlocks(olderBlocks, newerBlocks, commonBlocks)
  addBlocks(mergedBlocks, [...onlyInNewer, ...copies.values(), ...onlyInOlder])
  return { newerBlocks, olderBlocks, mergedBlocks, copies }
}

/**
 * Merges the blocks that both texts have. If two versions of a block can't be merged, the older one becomes a copy with
 * an id of its own.
 */
function mergeSharedBlocks(commonBlocks: BlocksById, newerBlocks: BlocksById, olderBlocks: BlocksById) {
  const mergedBlocks: BlocksById = new Map()
  const copies: BlocksById = new Map()
  for (const [id, newerBlock] of newerBlocks) {
    const olderBlock = olderBlocks.get(id)
    if (!olderBlock) continue
    const merged = mergeBlock(commonBlocks.get(id), newerBlock, olderBlock)
    mergedBlocks.set(id, merged ?? newerBlock)
    if (merged) continue
    const copyId = createCopyId(olderBlock)
    // One of the texts may already contain this copy from an earlier merge. The user may have edited that copy since
    // then, so keep it and don't add a new one.
    const isAlreadyCopied = newerBlocks.has(copyId) || olderBlocks.has(copyId)
    if (!isAlreadyCopied) copies.set(id, { ...olderBlock, id: copyId })
  }
  return { mergedBlocks, copies }
}

/**
 * Adds blocks to the merged text. If the merged text already has another version of a block, the two versions are
 * merged if possible, so that the same text doesn't appear twice. The two versions can have different ids, because an
 * earlier merge may have stored one of them as a copy with a new id.
 */
function addBlocks(mergedBlocks: BlocksById, newBlocks: EntryBlock[]): void {
  /** Maps the id of each original block to the ids that the block and its copies have in the merged text. */
  const versionIds = new Map<string, string[]>()
  for (const id of mergedBlocks.keys()) {
    versionIds.set(originalIdOf(id), [...(versionIds.get(originalIdOf(id)) ?? []), id])
  }
  for (const block of newBlocks) {
    const originalId = originalIdOf(idOf(block))
    const otherIds = versionIds.get(originalId) ?? []
    const otherVersions = otherIds.map((id) => mergedBlocks.get(id) as EntryBlock)
    const merged = mergeWithAny(otherVersions, block)
    if (!merged) versionIds.set(originalId, [...otherIds, idOf(block)])
    mergedBlocks.set(idOf(merged ?? block), merged ?? block)
  }
}

function mergeWithAny(versions: EntryBlock[], block: EntryBlock): EntryBlock | null {
  for (const version of versions) {
    const merged = mergeBlock(undefined, version, block)
    if (merged) return merged
  }
  return null
}

/**
 * Returns the blocks that are in `blocks`, but not in `otherBlocks`. A block that was deleted from the other text is
 * only included if the user has added something to it in this text.
 */
function findNewBlocks(blocks: BlocksById, otherBlocks: BlocksById, commonBlocks: BlocksById): EntryBlock[] {
  const newBlocks: EntryBlock[] = []
  for (const [id, block] of blocks) {
    const isInBothTexts = otherBlocks.has(id)
    if (!isInBothTexts && hasNewContent(block, commonBlocks.get(id))) newBlocks.push(block)
  }
  return newBlocks
}

/**
 * Merges two versions of a block. The result has the id of the newer one. Returns null if the versions can't be merged
 * without losing something.
 */
function mergeBlock(common: EntryBlock | undefined, newer: EntryBlock, older: EntryBlock): EntryBlock | null {
  const [commonValues, newerValues, olderValues] = [
    getPropsTypeAndContent(common),
    getPropsTypeAndContent(newer),
    getPropsTypeAndContent(older),
  ]
  if (isEqual(olderValues, commonValues)) return newer
  if (isEqual(newerValues, commonValues)) return { ...older, id: newer.id }
  if (getContentKind(newer) !== getContentKind(older)) return null
  const merged: Values = {}
  for (const key of Object.keys({ ...newerValues, ...olderValues })) {
    const completeVersion = findCompleteVersion(commonValues[key], newerValues[key], olderValues[key])
    if (!completeVersion && USER_CONTENT.includes(key)) return null
    merged[key] = completeVersion === 'older' ? olderValues[key] : newerValues[key]
  }
  const { type, content, ...props } = merged
  // Only a `checkListItem` block can show that it is checked.
  const mergedType = props.checked ? 'checkListItem' : (type as string)
  return { ...newer, type: mergedType, props, content }
}

/** Returns which of two values contains everything that the user has written, or null if neither does. */
function findCompleteVersion(common: unknown, newer: unknown, older: unknown): 'newer' | 'older' | null {
  if (isEqual(older, common)) return 'newer'
  if (isEqual(newer, common)) return 'older'
  if (isContinuationOf(newer, older)) return 'newer'
  if (isContinuationOf(older, newer)) return 'older'
  return null
}

/**
 * Returns whether the user has added something to a block since the common version. If the block was deleted from the
 * other text, it is only restored if the user has added something to it. A new colour, for example, is no reason to
 * restore it.
 */
function hasNewContent(block: EntryBlock, common: EntryBlock | undefined): boolean {
  if (!common) return true
  const [values, commonValues] = [getPropsTypeAndContent(block), getPropsTypeAndContent(common)]
  return USER_CONTENT.some((key) => {
    const isSameOrShortened = isContinuationOf(commonValues[key], values[key])
    return !isSameOrShortened
  })
}

const wordSegmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

/**
 * Returns whether a value is the same as another one, or continues it with more words. "Teacher" doesn't continue
 * "Tea".
 */
function isContinuationOf(value: unknown, beginning: unknown): boolean {
  const text = valueToText(value).trimEnd()
  const beginningText = valueToText(beginning).trimEnd()
  if (text === beginningText) return true
  if (!text.startsWith(beginningText)) return false
  const nextWord = wordSegmenter.segment(text).containing(beginningText.length)
  const startsNewWord = nextWord?.index === beginningText.length
  return startsNewWord
}

/** Converts any value of a block to text. Unlike `contentToText`, it includes the URLs of links. */
function valueToText(value: unknown): string {
  if (Array.isArray(value)) return value.map(valueToText).join('')
  if (typeof value !== 'object' || value === null) return String(value || '')
  const { text, content, rows, href } = value as Values
  if (Array.isArray(rows)) return rows.flatMap(({ cells }) => cells.map(valueToText)).join(' ')
  const ownText = String(text ?? valueToText(content))
  return href ? `${ownText} <${href}>` : ownText
}

/**
 * If two versions of a block can't be merged, the merged text gets a copy of the older one. Returns the id for this
 * copy. The id depends only on the block's content, so all devices that merge the same texts choose the same id, and
 * the copy appears only once.
 */
const createCopyId = (block: EntryBlock) => `${originalIdOf(idOf(block))}~${hashBlock(block)}`

function hashBlock(block: EntryBlock): string {
  let hash = 0
  for (const character of JSON.stringify(getPropsTypeAndContent(block))) {
    hash = (Math.imul(hash, 31) + (character.codePointAt(0) ?? 0)) | 0
  }
  return (hash >>> 0).toString(36)
}
const originalIdOf = (id: string) => id.split('~')[0] as string

const indexById = (text: EntryBlock[]): BlocksById =>
  new Map([...walkBlocks(text)].map((block) => [idOf(block), block]))
const idOf = (block: EntryBlock | undefined) => block?.id ?? ''
const childrenOf = (block: EntryBlock | undefined) => block?.children ?? []
/** Returns the block with new children. If the block was deleted, its children take its place. */
const blockOrChildren = (block: EntryBlock | undefined, children: EntryBlock[]) =>
  block ? [{ ...block, children }] : children
const getPropsTypeAndContent = (block: EntryBlock | undefined): Values => ({
  ...block?.props,
  type: block?.type,
  content: block?.content,
})
const getContentKind = ({ content }: EntryBlock) => (Array.isArray(content) ? 'text' : typeof content)
const isEqual = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)
