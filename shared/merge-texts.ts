/**
 * Two versions of a day's text become one in which every written word stands.
 *
 * The editor gives each block an id for life, so nothing has to be searched for: each is compared with itself. The newer
 * text gives the order. What only the older one adds goes in where it stood there, behind all that the newer one added in
 * the same place, so that the lines of two texts don't alternate.
 */

import { type EntryBlock, walkBlocks } from './entry-document.ts'

type Blocks = Map<string, EntryBlock>
type Values = Record<string, unknown>

/** What somebody put into a block. Where both versions did, and neither goes on from the other, both blocks stand. */
const WRITTEN = ['content', 'url', 'caption', 'checked']

/** `common` is the text that both grew from, if it is known: it tells what was taken out from what was added. */
export function mergeTexts(common: EntryBlock[] | null, newer: EntryBlock[], older: EntryBlock[]): EntryBlock[] {
  return joinNamed(withOwnIds(common ?? []), withOwnIds(newer), withOwnIds(older))
}

/**
 * A text that no editor has written can lack ids or repeat them. Such blocks are named after what they hold, so that they
 * are the same in every version.
 */
function withOwnIds(blocks: EntryBlock[], taken = new Set<string>()): EntryBlock[] {
  return blocks.map((block) => {
    let { id } = block
    for (let count = 0; !id || taken.has(id); count++) id = `${sumOf(block)}-${count}`
    taken.add(id)
    return { ...block, id, children: withOwnIds(childrenOf(block), taken) }
  })
}

function joinNamed(common: EntryBlock[], newer: EntryBlock[], older: EntryBlock[]): EntryBlock[] {
  const [before, here, there] = [byId(common), byId(newer), byId(older)]
  const { standing, copies } = chooseBlocks(before, here, there)

  /** One list of blocks as both texts have it. */
  function arrange(ours: EntryBlock[], theirs: EntryBlock[]): EntryBlock[] {
    const anchors = new Set(ours.map(idOf))
    const additions = new Map<string, EntryBlock[]>()
    let waiting: EntryBlock[] = []
    for (const block of theirs) {
      if (anchors.has(idOf(block))) {
        additions.set(idOf(block), waiting)
        waiting = []
      }
      waiting.push(...findAdditions(block))
    }
    const list = ours.flatMap((block) => {
      const children = arrange(childrenOf(block), childrenOf(there.get(idOf(block))))
      return [...(additions.get(idOf(block)) ?? []), ...withChildren(standing.get(idOf(block)), children)]
    })
    return [...list, ...waiting]
  }

  function findAdditions(block: EntryBlock): EntryBlock[] {
    const id = idOf(block)
    if (here.has(id)) return withChildren(standing.get(copies.get(id) ?? ''), [])
    return withChildren(standing.get(id), childrenOf(block).flatMap(findAdditions))
  }

  return arrange(newer, older)
}

/** All blocks of the joined text, and the names of the older versions that stand beside newer ones. */
function chooseBlocks(before: Blocks, here: Blocks, there: Blocks) {
  const standing: Blocks = new Map()
  const copies = new Map<string, string>()
  /** The ids of a block and of its copies, as far as they stand. */
  const versions = new Map<string, string[]>()
  function stand(block: EntryBlock) {
    standing.set(idOf(block), block)
    const origin = originOf(idOf(block))
    versions.set(origin, [...(versions.get(origin) ?? []), idOf(block)])
  }

  const olderVersions: EntryBlock[] = []
  for (const [id, block] of here) {
    const other = there.get(id)
    if (!other) continue
    const both = joinBlock(before.get(id), block, other)
    stand(both ?? block)
    if (both) continue
    const name = nameCopy(other)
    if (here.has(name) || there.has(name)) continue // it has been joined, and corrected since
    copies.set(id, name)
    olderVersions.push({ ...other, id: name })
  }

  const findNews = (text: Blocks, other: Blocks) =>
    [...text].filter(([id, block]) => !other.has(id) && isNews(block, before.get(id))).map(([, block]) => block)
  for (const block of [...findNews(here, there), ...olderVersions, ...findNews(there, here)]) {
    // A version can stand under another name already, when two devices joined the same texts.
    const both = (versions.get(originOf(idOf(block))) ?? [])
      .map((id) => joinBlock(undefined, standing.get(id) as EntryBlock, block))
      .find((joined) => joined !== null)
    if (both) standing.set(idOf(both), both)
    else stand(block)
  }
  return { standing, copies }
}

/** One block out of two versions of it, named as the newer one. Null when each has something that the other lacks. */
function joinBlock(was: EntryBlock | undefined, newer: EntryBlock, older: EntryBlock): EntryBlock | null {
  const [before, here, there] = [valuesOf(was), valuesOf(newer), valuesOf(older)]
  if (isSame(there, before)) return newer
  if (isSame(here, before)) return { ...older, id: newer.id }
  if (kindOf(newer) !== kindOf(older)) return null
  const joined: Values = {}
  for (const key of Object.keys({ ...here, ...there })) {
    const [then, ours, theirs] = [before[key], here[key], there[key]]
    if (isSame(theirs, then)) joined[key] = ours
    else if (isSame(ours, then)) joined[key] = theirs
    else if (goesOn(ours, theirs)) joined[key] = ours
    else if (goesOn(theirs, ours)) joined[key] = theirs
    else if (WRITTEN.includes(key)) return null
    else joined[key] = ours
  }
  const { type, content, ...props } = joined
  return { ...newer, type: props.checked ? 'checkListItem' : (type as string), props, content }
}

/** Whether a block holds what it didn't before. A new colour alone brings back nothing that was taken out elsewhere. */
function isNews(block: EntryBlock, was: EntryBlock | undefined): boolean {
  const [now, then] = [valuesOf(block), valuesOf(was)]
  return !was || WRITTEN.some((key) => !goesOn(then[key], now[key]))
}

const words = new Intl.Segmenter(undefined, { granularity: 'word' })

/** Whether the first holds all of the second, and perhaps more after it. "Teacher" does not go on from "Tea". */
function goesOn(value: unknown, start: unknown): boolean {
  const [long, short] = [allTextOf(value).trimEnd(), allTextOf(start).trimEnd()]
  if (long === short) return true
  return long.startsWith(short) && words.segment(long).containing(short.length)?.index === short.length
}

/** Any value of a block as text, with the addresses of links, which `contentToText` leaves out. */
function allTextOf(value: unknown): string {
  if (Array.isArray(value)) return value.map(allTextOf).join('')
  if (typeof value !== 'object' || value === null) return String(value || '')
  const { text, content, rows, href } = value as Values
  if (Array.isArray(rows)) return rows.flatMap(({ cells }) => cells.map(allTextOf)).join(' ')
  return String(text ?? allTextOf(content)) + (href ? ` <${href}>` : '')
}

/** Every device gives a version the same name, so that it stands once when several have joined it. */
const nameCopy = (block: EntryBlock) => `${originOf(idOf(block))}~${sumOf(block)}`

function sumOf(block: EntryBlock): string {
  const letters = [...JSON.stringify(valuesOf(block))]
  const sum = letters.reduce((hash, letter) => (Math.imul(hash, 31) + (letter.codePointAt(0) ?? 0)) | 0, 0)
  return (sum >>> 0).toString(36)
}
const originOf = (id: string) => id.split('~')[0] as string

const byId = (text: EntryBlock[]): Blocks => new Map([...walkBlocks(text)].map((block) => [idOf(block), block]))
const idOf = (block: EntryBlock) => block.id ?? ''
const childrenOf = (block: EntryBlock | undefined) => block?.children ?? []
/** What was nested in a block that is gone takes its place. */
const withChildren = (block: EntryBlock | undefined, children: EntryBlock[]) =>
  block ? [{ ...block, children }] : children
const valuesOf = (block: EntryBlock | undefined): Values => ({
  ...block?.props,
  type: block?.type,
  content: block?.content,
})
const kindOf = ({ content }: EntryBlock) => (Array.isArray(content) ? 'text' : typeof content)
const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)
