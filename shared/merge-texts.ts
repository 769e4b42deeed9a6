/**
 * Merges two versions of a day's text, so that nothing is lost that the user wrote in either of them.
 *
 * The editor gives each block a permanent id, so each block is compared with the block of the same id. The order of the
 * blocks comes from the newer text. Blocks that only the older text has are inserted at the same place, after the
 * blocks that the newer text has added there. So the new lines of both texts don't alternate.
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
  const [commonBlocks, newerBlocks, olderBlocks] = [indexById(common), indexById(newer), indexById(older)]
  const { mergedBlocks, copyIds } = mergeBlocks(commonBlocks, newerBlocks, olderBlocks)

  /** Merges two lists of blocks: the top level of both texts, or the children of the same block. */
  function mergeLists(newerList: EntryBlock[], olderList: EntryBlock[]): EntryBlock[] {
    const newerIds = new Set(newerList.map(idOf))
    /** The blocks that the older text adds, by the id of the block before which they are inserted. */
    const addedBefore = new Map<string, EntryBlock[]>()
    let added: EntryBlock[] = []
    for (const block of olderList) {
      if (newerIds.has(idOf(block))) {
        addedBefore.set(idOf(block), added)
        added = []
      }
      added.push(...findAddedBlocks(block))
    }
    const addedAtEnd = added

    const mergedList = newerList.flatMap((block) => {
      const id = idOf(block)
      const children = mergeLists(childrenOf(block), childrenOf(olderBlocks.get(id)))
      return [...(addedBefore.get(id) ?? []), ...withChildren(mergedBlocks.get(id), children)]
    })
    return [...mergedList, ...addedAtEnd]
  }

  /**
   * Returns the blocks to insert for a block of the older text. If the newer text has this block as well, the older
   * version is only inserted if the two versions couldn't be merged. It is then a copy with its own id.
   */
  function findAddedBlocks(block: EntryBlock): EntryBlock[] {
    const id = idOf(block)
    if (newerBlocks.has(id)) return withChildren(mergedBlocks.get(copyIds.get(id) ?? ''), [])
    return withChildren(mergedBlocks.get(id), childrenOf(block).flatMap(findAddedBlocks))
  }

  return mergeLists(newer, older)
}

/**
 * Merges the blocks of both texts, but not their order. If two versions of a block can't be merged, the older one
 * becomes a copy with an id of its own. `copyIds` maps the id of such a block to the id of its copy.
 */
function mergeBlocks(commonBlocks: BlocksById, newerBlocks: BlocksById, olderBlocks: BlocksById) {
  const mergedBlocks: BlocksById = new Map()
  const copyIds = new Map<string, string>()
  /** Maps the original id of a block to the ids of all its versions in the merged text: the block and its copies. */
  const versionIds = new Map<string, string[]>()
  function addBlock(block: EntryBlock) {
    mergedBlocks.set(idOf(block), block)
    const originalId = originalIdOf(idOf(block))
    versionIds.set(originalId, [...(versionIds.get(originalId) ?? []), idOf(block)])
  }

  const copies: EntryBlock[] = []
  for (const [id, newerBlock] of newerBlocks) {
    const olderBlock = olderBlocks.get(id)
    if (!olderBlock) continue
    const merged = mergeBlock(commonBlocks.get(id), newerBlock, olderBlock)
    addBlock(merged ?? newerBlock)
    if (merged) continue
    const copyId = createCopyId(olderBlock)
    // One of the texts already contains the copy from an earlier merge. It may have been edited since then, so keep it.
    if (newerBlocks.has(copyId) || olderBlocks.has(copyId)) continue
    copyIds.set(id, copyId)
    copies.push({ ...olderBlock, id: copyId })
  }

  const onlyInNewer = findNewBlocks(newerBlocks, olderBlocks, commonBlocks)
  const onlyInOlder = findNewBlocks(olderBlocks, newerBlocks, commonBlocks)
  for (const block of [...onlyInNewer, ...copies, ...onlyInOlder]) {
    // Another device may have merged the same two versions of a block before, and have given them other ids. So first
    // check whether the merged text already contains this version.
    const merged = (versionIds.get(originalIdOf(idOf(block))) ?? [])
      .map((id) => mergeBlock(undefined, mergedBlocks.get(id) as EntryBlock, block))
      .find((mergedBlock) => mergedBlock !== null)
    if (merged) mergedBlocks.set(idOf(merged), merged)
    else addBlock(block)
  }
  return { mergedBlocks, copyIds }
}

/**
 * Returns the blocks that only `text` has. Leaves out blocks that the other text has deleted, unless `text` has added
 * something to them.
 */
function findNewBlocks(text: BlocksById, otherText: BlocksById, commonBlocks: BlocksById): EntryBlock[] {
  const onlyInText = [...text.values()].filter((block) => !otherText.has(idOf(block)))
  return onlyInText.filter((block) => hasNewContent(block, commonBlocks.get(idOf(block))))
}

/**
 * Merges two versions of a block. The result has the id of the newer one. Returns null if each version contains
 * something that would be lost.
 */
function mergeBlock(common: EntryBlock | undefined, newer: EntryBlock, older: EntryBlock): EntryBlock | null {
  const [commonValues, newerValues, olderValues] = [getValues(common), getValues(newer), getValues(older)]
  if (isEqual(olderValues, commonValues)) return newer
  if (isEqual(newerValues, commonValues)) return { ...older, id: newer.id }
  if (getContentKind(newer) !== getContentKind(older)) return null
  const merged: Values = {}
  for (const key of Object.keys({ ...newerValues, ...olderValues })) {
    const [commonValue, newerValue, olderValue] = [commonValues[key], newerValues[key], olderValues[key]]
    if (isEqual(olderValue, commonValue)) merged[key] = newerValue
    else if (isEqual(newerValue, commonValue)) merged[key] = olderValue
    else if (isContinuationOf(newerValue, olderValue)) merged[key] = newerValue
    else if (isContinuationOf(olderValue, newerValue)) merged[key] = olderValue
    else if (USER_CONTENT.includes(key)) return null
    else merged[key] = newerValue
  }
  const { type, content, ...props } = merged
  return { ...newer, type: props.checked ? 'checkListItem' : (type as string), props, content }
}

/**
 * Returns whether the user has added something to a block since the common version. If the other text has deleted the
 * block, it is only restored in this case. A new colour, for example, is no reason to restore it.
 */
function hasNewContent(block: EntryBlock, common: EntryBlock | undefined): boolean {
  if (!common) return true
  const [values, commonValues] = [getValues(block), getValues(common)]
  return USER_CONTENT.some((key) => !isContinuationOf(commonValues[key], values[key]))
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
  return nextWord?.index === beginningText.length
}

/** Converts any value of a block to text. Unlike `contentToText`, it includes the URLs of links. */
function valueToText(value: unknown): string {
  if (Array.isArray(value)) return value.map(valueToText).join('')
  if (typeof value !== 'object' || value === null) return String(value || '')
  const { text, content, rows, href } = value as Values
  if (Array.isArray(rows)) return rows.flatMap(({ cells }) => cells.map(valueToText)).join(' ')
  return String(text ?? valueToText(content)) + (href ? ` <${href}>` : '')
}

/**
 * Returns the id for the copy of a block. It depends only on the block's content, so all devices that merge the same
 * texts choose the same id, and the copy appears only once.
 */
const createCopyId = (block: EntryBlock) => `${originalIdOf(idOf(block))}~${hashBlock(block)}`

function hashBlock(block: EntryBlock): string {
  let hash = 0
  for (const character of JSON.stringify(getValues(block))) {
    hash = (Math.imul(hash, 31) + (character.codePointAt(0) ?? 0)) | 0
  }
  return (hash >>> 0).toString(36)
}
const originalIdOf = (id: string) => id.split('~')[0] as string

const indexById = (text: EntryBlock[]): BlocksById =>
  new Map([...walkBlocks(text)].map((block) => [idOf(block), block]))
const idOf = (block: EntryBlock) => block.id ?? ''
const childrenOf = (block: EntryBlock | undefined) => block?.children ?? []
/** Returns the block with new children. If the block was deleted, its children take its place. */
const withChildren = (block: EntryBlock | undefined, children: EntryBlock[]) =>
  block ? [{ ...block, children }] : children
const getValues = (block: EntryBlock | undefined): Values => ({
  ...block?.props,
  type: block?.type,
  content: block?.content,
})
const getContentKind = ({ content }: EntryBlock) => (Array.isArray(content) ? 'text' : typeof content)
const isEqual = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)
