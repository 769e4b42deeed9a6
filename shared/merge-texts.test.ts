/*
 * Checks `mergeTexts` with short written cases, with random texts and for speed. In the written
 * cases, `parseLines` builds the blocks and `toLines` turns the merged blocks back into lines,
 * without their ids. For the random test, `editRandomly` changes one common text twice, and
 * `findMergeErrors` follows each unique word through the three texts into the result.
 */
import { expect, test } from 'vitest'
import { createSeededRandom, type SeededRandom } from '#dev/journal/random.ts'
import { type EntryBlock, walkBlocks } from './entry-document.ts'
import { mergeTexts } from './merge-texts.ts'

// These texts have one line per block: its id, then its text. Two spaces before the id nest the block in the one above,
// "[ ]" is a check box, and "(sea)" is an image with the URL "sea".

test.each<[string, string[] | null, string[], string[], string]>([
  [
    'both texts have new lines',
    ['a Up.', 'b'],
    ['a Up.', 'b Rain.', 'c Tea.'],
    ['a Up.', 'b Sun.', 'd Bed.'],
    'Up. | Rain. | Tea. | Sun. | Bed.',
  ],
  [
    'both texts continue the same paragraph',
    ['a Up.', 'z End.'],
    ['a Up. Rain.', 'z End.'],
    ['a Up. Sun.', 'z End.'],
    'Up. Rain. | Up. Sun. | End.',
  ],
  ['one text continues the other', ['a Up.'], ['a Up. Rain.'], ['a Up. Rain. Sun.'], 'Up. Rain. Sun.'],
  ['texts that differ only in a space at the end', ['a'], ['a Up.'], ['a Up '], 'Up.'],
  ['a word that begins with another word', ['a'], ['a Tea'], ['a Teacher'], 'Tea | Teacher'],
  [
    'a line corrected in the newer text',
    ['a I was at sea.'],
    ['a I was at the lake.'],
    ['a I was at sea.', 'b Bed.'],
    'I was at the lake. | Bed.',
  ],
  ['a line deleted in the newer text', ['a Up.', 'b Rain.'], ['a Up.'], ['a Up. Sun.', 'b Rain.'], 'Up. Sun.'],
  [
    'a line deleted in the newer text, but continued in the older one',
    ['a Up.', 'b Rain.'],
    ['a Up.'],
    ['a Up.', 'b Rain. Sun.'],
    'Up. | Rain. Sun.',
  ],
  [
    'everything deleted in the newer text, but a line added in the older one',
    ['a Up.', 'b Rain.'],
    [],
    ['a Up.', 'b Rain.', 'c Sun.'],
    'Sun.',
  ],
  ['two texts without a common version', null, ['a Up.'], ['b Sun.'], 'Up. | Sun.'],
  ['an image uploaded in the older text', ['a ()'], ['a ()', 'b Up.'], ['a (sea)'], '(sea) | Up.'],
  [
    'an image placeholder deleted in the newer text, but uploaded in the older one',
    ['a ()', 'b Up.'],
    ['b Up.'],
    ['a (sea)', 'b Up.'],
    '(sea) | Up.',
  ],
  ['different images uploaded for the same placeholder', ['a ()'], ['a (sea)'], ['a (hill)'], '(sea) | (hill)'],
  ['an image and text in the same empty line', ['a'], ['a (sea)'], ['a Up.'], '(sea) | Up.'],
  [
    'a check box ticked in the older text, and its text changed in the newer one',
    ['a [ ] Tea'],
    ['a [ ] Milk'],
    ['a [x] Tea'],
    '[x] Milk',
  ],
  ['a ticked check box, without a common version', null, ['a [ ] Tea'], ['a [x] Tea'], '[x] Tea'],
  [
    'a check box ticked in the older text, but changed to a paragraph in the newer one',
    ['a [ ] Tea'],
    ['a Tea'],
    ['a [x] Tea'],
    '[x] Tea',
  ],
  ['a line deleted in the newer text, and only unticked in the older one', ['a [x] Tea'], [], ['a [ ] Tea'], ''],
  ['a check box unticked in the newer text', ['a [x] Tea'], ['a [ ] Tea'], ['a [x] Tea', 'b Up.'], '[ ] Tea | Up.'],
  [
    'a line moved in the newer text',
    ['a Up.', 'b Rain.', 'c Sun.'],
    ['b Rain.', 'c Sun.', 'a Up.'],
    ['a Up.', 'b Rain.', 'd Tea.', 'c Sun.'],
    'Rain. | Tea. | Sun. | Up.',
  ],
  [
    'nested lines added in both texts',
    ['a Buy', '  b Tea'],
    ['a Buy', '  b Tea', '  c Milk'],
    ['a Buy', '  b Tea', '  d Figs'],
    'Buy |   Tea |   Milk |   Figs',
  ],
  [
    'a line nested in a deleted line',
    ['a Buy', '  b Tea', 'c Up.'],
    ['c Up.'],
    ['a Buy', '  b Tea', '  d Figs', 'c Up.'],
    'Figs | Up.',
  ],
])('merges %s', (_case, common, newer, older, expected) => {
  // An unknown common version stays null here, which differs from `[]`, a common text that was
  // empty.
  expect(toLines(mergeTexts(common && parseLines(common), parseLines(newer), parseLines(older))).join(' | ')).toBe(
    expected,
  )
})

test('recognises blocks without a unique id by their content', () => {
  const line = (text: string, id?: string) => ({ id, type: 'paragraph', content: [{ type: 'text', text }] })
  // The two `Rain.` blocks have the same hash, so `withUniqueIds` adds a counter: the first id
  // ends in `-0`, the second in `-1`. `Bed.` repeats the id of `Tea.` and gets a hash as well.
  // Removing `Up.` with `slice(1)` leaves these ids the same, so the other blocks still match.
  const common = [line('Up.'), line('Rain.'), line('Rain.'), line('Tea.', 'a'), line('Bed.', 'a')]
  const merged = mergeTexts(common, [...common, line('Sun.')], common.slice(1))
  expect(toLines(merged)).toEqual(['Rain.', 'Rain.', 'Tea.', 'Bed.', 'Sun.'])
})

/**
 * In `  b [x] Tea`, the indent is two spaces, the id `b`, the tick `x` and the text `Tea`. Spaces
 * at the end stay in the text, which the case with `a Up ` needs.
 */
const LINE = /^(?<indent> *)(?<id>\w+) ?(?:\[(?<tick>.)\] )?(?:\((?<imageUrl>\w*)\))?(?<text>.*)$/

function parseLines(lines: string[]): EntryBlock[] {
  const parents: EntryBlock[] = [{ children: [] }]
  for (const line of lines) {
    const { indent = '', id, tick, imageUrl, text } = LINE.exec(line)?.groups ?? {}
    const content = text ? [{ type: 'text', text, styles: {} }] : []
    const block: EntryBlock = { id, type: 'paragraph', props: {}, content, children: [] }
    // The tick of an empty box is a space, which is truthy, so `[ ]` also makes a check box.
    if (tick) Object.assign(block, { type: 'checkListItem', props: { checked: tick === 'x' } })
    // The empty URL of a placeholder `()` must make an image too, hence the comparison with
    // undefined. Without content, an image is of another content kind than a paragraph, so
    // `mergeBlock` can't combine the two.
    if (imageUrl !== undefined) Object.assign(block, { type: 'image', props: { url: imageUrl }, content: undefined })
    // `parents` is the path to the last block, after a holder for the top level. An indent of 2
    // cuts it to 2 entries, the holder and the last top-level block, which becomes the parent. A
    // line may be only one level deeper than the line above, otherwise the last entry is empty and
    // the block is dropped.
    parents.length = indent.length / 2 + 1
    parents.at(-1)?.children?.push(block)
    parents.push(block)
  }
  return parents[0]?.children ?? []
}

function toLines(blocks: EntryBlock[], indent = ''): string[] {
  return blocks.flatMap(({ type, props, content, children = [] }) => {
    const checkBox = type === 'checkListItem' ? `[${props?.checked ? 'x' : ' '}] ` : ''
    const line =
      type === 'image' ? `(${props?.url})` : checkBox + (content as { text: string }[]).map((run) => run.text).join('')
    return [indent + line, ...toLines(children, `${indent}  `)]
  })
}

// Below, random texts are merged. Each word, image URL and ticked check box in them is unique, so the test can look for
// it in the merged text.

test('500 random merges lose nothing, duplicate nothing and restore nothing that was deleted', () => {
  for (let seed = 1; seed <= 500; seed++) {
    const chance = createSeededRandom(seed)
    const common = editRandomly([], 'c', chance.between(0, 19), chance)
    // Both texts start from the same common text, which stays unchanged because `editRandomly`
    // works on a clone.
    const newer = editRandomly(common, 'n', chance.between(1, 8), chance)
    const older = editRandomly(common, 'o', chance.between(1, 8), chance)
    const merged = mergeTexts(common, newer, older)
    expect(findMergeErrors(common, newer, older, merged), `seed ${seed}`).toEqual([])
    // Merging the result again with a text that it already contains changes nothing.
    for (const knownText of [newer, older, mergeTexts(common, older, newer)]) {
      // The third known text was merged with the roles swapped, so it can contain copies of other
      // versions, with `~` in their ids. The merge must recognise them instead of adding them
      // again.
      expect(toPlainJson(mergeTexts(common, merged, knownText)), `merged again, seed ${seed}`).toEqual(
        toPlainJson(merged),
      )
    }
  }
})

function findMergeErrors(
  common: EntryBlock[],
  newer: EntryBlock[],
  older: EntryBlock[],
  merged: EntryBlock[],
): string[] {
  const errors: string[] = []
  const ids = [...walkBlocks(merged)].map(({ id }) => id)
  if (new Set(ids).size !== ids.length) errors.push('two blocks have the same id')
  const [commonBlocks, newerBlocks, olderBlocks] = [common, newer, older].map(
    (text) => new Map([...walkBlocks(text)].map((block) => [block.id, block])),
  ) as [BlocksById, BlocksById, BlocksById]
  const mergedMarks = [...walkBlocks(merged)].flatMap(findUniqueMarks)
  for (const id of new Set([...commonBlocks.keys(), ...newerBlocks.keys(), ...olderBlocks.keys()])) {
    const [commonBlock, newerBlock, olderBlock] = [commonBlocks.get(id), newerBlocks.get(id), olderBlocks.get(id)]
    // A missing block becomes JSON with nothing but empty children, so deleting a block counts as
    // changing it, too.
    const isChangedInBoth =
      withoutChildren(newerBlock) !== withoutChildren(commonBlock) &&
      withoutChildren(olderBlock) !== withoutChildren(commonBlock)
    for (const mark of new Set([commonBlock, newerBlock, olderBlock].flatMap(findUniqueMarks))) {
      const [isInCommon, isInNewer, isInOlder] = [commonBlock, newerBlock, olderBlock].map((block) =>
        findUniqueMarks(block).includes(mark),
      )
      // Counts in the whole merged text, because a copy of the older version has another id than
      // this block.
      const count = mergedMarks.filter((other) => other === mark).length
      // A mark of the common text counts as deleted as soon as one text lacks it, such as `c3` if
      // only the newer text still has it. A new mark such as `n4` never does, so it must be in the
      // result.
      const isDeleted = isInCommon && !(isInNewer && isInOlder)
      if (!isDeleted && count === 0) errors.push(`${mark} is lost`)
      // If both texts changed the block, the result may contain both versions. A word deleted in
      // one can then come back with the other, and a shared word can appear twice, so this check
      // and the next one skip such blocks.
      if (isDeleted && !isChangedInBoth && count > 0) errors.push(`${mark} was deleted, but is back`)
      if (!isChangedInBoth && count > 1) errors.push(`${mark} is duplicated`)
    }
  }
  return errors
}

type BlocksById = Map<string | undefined, EntryBlock>
/**
 * Empties the children, so that a change in a nested block doesn't count as a change of its
 * parent, and its marks aren't found twice.
 */
const withoutChildren = (block: EntryBlock | undefined) => JSON.stringify({ ...block, children: [] })
const toPlainJson = (blocks: EntryBlock[]) => JSON.parse(JSON.stringify(blocks))
/** Returns the words and URLs of a block, such as "n12", and "tick of" its id if its check box is ticked. */
const findUniqueMarks = (block: EntryBlock | undefined): string[] => [
  ...(withoutChildren(block).match(/\b[cno]\d+\b/g) ?? []),
  ...(block?.props?.checked ? [`tick of ${block.id?.split('~')[0]}`] : []),
]

/** Returns the text after some random changes. All new words and ids begin with the letter of the writer. */
function editRandomly(text: EntryBlock[], writer: string, changes: number, chance: SeededRandom): EntryBlock[] {
  const blocks = structuredClone(text)
  let count = 0
  const newWord = () => `${writer}${++count}`
  const newText = (styles = {}) => {
    // The space at the end keeps the words of adjoining runs apart. In `c2c3`, the search for
    // marks would find neither word.
    const ending = chance.pick(['. ', '! ', ' 🌊 ', ' 👩‍💻 '])
    return { type: 'text', text: `${newWord()} ${newWord()}${ending}`, styles }
  }
  const newLink = () => ({ type: 'link', href: `https://${newWord()}`, content: [newText()] })
  const newContent = (): unknown[] =>
    [newText(), chance.pick([newText, newLink])(), newText({ bold: true })].slice(chance.between(0, 2))
  const newTableRow = () => ({
    cells: [newContent(), newContent()].map((content) => ({ type: 'tableCell', props: {}, content })),
  })
  const newBlocks: (() => EntryBlock)[] = [
    () => ({
      type: 'paragraph',
      props: { textColor: 'default' },
      content: chance.nextBoolean(2 / 3) ? newContent() : [],
    }),
    () => ({ type: 'heading', props: { level: 2 }, content: newContent() }),
    () => ({ type: 'bulletListItem', props: {}, content: newContent() }),
    () => ({ type: 'checkListItem', props: { checked: false }, content: newContent() }),
    () => ({ type: 'table', props: {}, content: { type: 'tableContent', rows: [newTableRow(), newTableRow()] } }),
    () => ({ type: 'image', props: { url: chance.pick(['', newWord()]), caption: '' } }),
  ]
  for (; changes > 0; changes--) {
    const lists = [blocks, ...[...walkBlocks(blocks)].map(({ children = [] }) => children)]
    const list = chance.pick([blocks, chance.pick(lists)])
    const index = chance.between(0, list.length)
    const block = list[index]
    const action = chance.between(0, 9)
    // An index at the end of the list has no block, so a new one is added there. This is also how
    // an empty list gets its first block.
    if (!block || action < 3) {
      list.splice(index, 0, { id: `${writer}-${++count}`, ...chance.pick(newBlocks)(), children: [] })
    } else if (action < 5) {
      const { props = {}, content } = block
      if (block.type === 'image') props[props.url ? 'caption' : 'url'] = newWord()
      else if (Array.isArray(content)) content.push(...newContent())
      else (content as { rows: unknown[] }).rows.push(newTableRow())
    } else if (action === 5) {
      if (Array.isArray(block.content)) block.content.splice(0, 1, newText())
    } else if (action === 6) {
      if (block.type === 'checkListItem') block.props = { checked: !block.props?.checked }
      else if (block.type === 'paragraph') block.props = { textColor: chance.pick(['red', 'blue']) }
    } else {
      // Action 7 deletes the block and puts its children in its place. Actions 8 and 9 move it,
      // with its children, to the end of a list. It must be taken out first, otherwise `list[0]`
      // could be the block itself, which would then become its own child.
      list.splice(index, 1)
      if (action === 7) list.splice(index, 0, ...(block.children ?? []))
      if (action > 7) chance.pick([blocks, list, list[0]?.children ?? list]).push(block)
    }
  }
  return blocks
}

test('merges a day of 10,000 words quickly', () => {
  const createText = (writer: string, changedEvery: number): EntryBlock[] =>
    Array.from({ length: 200 }, (_, line) => {
      const text = Array.from({ length: 50 }, (_, n) => `${line % changedEvery ? '' : writer}word${n}`).join(' ')
      return {
        id: `${line}`,
        type: 'paragraph',
        props: {},
        content: [{ type: 'text', text, styles: {} }],
        children: [],
      }
    })
  // Both texts differ from the common one in every line. In 133 lines they are equal, and the
  // other 67 can't be merged and need a copy.
  const texts = [createText('c', 1), createText('n', 3), createText('o', 3)] as const
  // A merge takes a few milliseconds. The limit is much higher, so that the test also passes on a busy machine.
  const durations = Array.from({ length: 9 }, () => {
    const start = performance.now()
    mergeTexts(...texts)
    return performance.now() - start
  })
  // The fastest of the nine runs counts, so a single slow run, such as the first one, doesn't
  // matter.
  expect(Math.min(...durations)).toBeLessThan(200)
})
