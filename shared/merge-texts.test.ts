import { expect, test } from 'vitest'
import { type Chance, createChance } from '#dev/journal/chance.ts'
import { type EntryBlock, walkBlocks } from './entry-document.ts'
import { mergeTexts } from './merge-texts.ts'

// A text is written as lines: the block's id, then what it shows. Two blanks nest it, "[ ]" can be ticked, "(…)" is a photo.

test.each<[string, string[] | null, string[], string[], string]>([
  [
    'both write on',
    ['a Up.', 'b'],
    ['a Up.', 'b Rain.', 'c Tea.'],
    ['a Up.', 'b Sun.', 'd Bed.'],
    'Up. | Rain. | Tea. | Sun. | Bed.',
  ],
  [
    'one paragraph, two endings',
    ['a Up.', 'z End.'],
    ['a Up. Rain.', 'z End.'],
    ['a Up. Sun.', 'z End.'],
    'Up. Rain. | Up. Sun. | End.',
  ],
  ['one goes on from the other', ['a Up.'], ['a Up. Rain.'], ['a Up. Rain. Sun.'], 'Up. Rain. Sun.'],
  ['a blank is no difference', ['a'], ['a Up.'], ['a Up '], 'Up.'],
  ['half a word is no beginning', ['a'], ['a Tea'], ['a Teacher'], 'Tea | Teacher'],
  [
    'corrected here, untouched there',
    ['a I was at sea.'],
    ['a I was at the lake.'],
    ['a I was at sea.', 'b Bed.'],
    'I was at the lake. | Bed.',
  ],
  ['taken out here, untouched there', ['a Up.', 'b Rain.'], ['a Up.'], ['a Up. Sun.', 'b Rain.'], 'Up. Sun.'],
  ['taken out here, written on there', ['a Up.', 'b Rain.'], ['a Up.'], ['a Up.', 'b Rain. Sun.'], 'Up. | Rain. Sun.'],
  ['deleted here, written on there', ['a Up.', 'b Rain.'], [], ['a Up.', 'b Rain.', 'c Sun.'], 'Sun.'],
  ['begun on both', null, ['a Up.'], ['b Sun.'], 'Up. | Sun.'],
  ['a photo for its empty place', ['a ()'], ['a ()', 'b Up.'], ['a (sea)'], '(sea) | Up.'],
  ['an empty place deleted, and filled', ['a ()', 'b Up.'], ['b Up.'], ['a (sea)', 'b Up.'], '(sea) | Up.'],
  ['two photos for one place', ['a ()'], ['a (sea)'], ['a (hill)'], '(sea) | (hill)'],
  ['a photo and words in one empty line', ['a'], ['a (sea)'], ['a Up.'], '(sea) | Up.'],
  ['ticked there, worded anew here', ['a [ ] Tea'], ['a [ ] Milk'], ['a [x] Tea'], '[x] Milk'],
  ['ticked, with nothing to compare', null, ['a [ ] Tea'], ['a [x] Tea'], '[x] Tea'],
  ['ticked there, no list any more here', ['a [ ] Tea'], ['a Tea'], ['a [x] Tea'], '[x] Tea'],
  ['taken out here, no word more there', ['a [x] Tea'], [], ['a [ ] Tea'], ''],
  ['the tick taken away', ['a [x] Tea'], ['a [ ] Tea'], ['a [x] Tea', 'b Up.'], '[ ] Tea | Up.'],
  [
    'moved',
    ['a Up.', 'b Rain.', 'c Sun.'],
    ['b Rain.', 'c Sun.', 'a Up.'],
    ['a Up.', 'b Rain.', 'd Tea.', 'c Sun.'],
    'Rain. | Tea. | Sun. | Up.',
  ],
  [
    'nested by both',
    ['a Buy', '  b Tea'],
    ['a Buy', '  b Tea', '  c Milk'],
    ['a Buy', '  b Tea', '  d Figs'],
    'Buy |   Tea |   Milk |   Figs',
  ],
  [
    'nested in what is gone',
    ['a Buy', '  b Tea', 'c Up.'],
    ['c Up.'],
    ['a Buy', '  b Tea', '  d Figs', 'c Up.'],
    'Figs | Up.',
  ],
])('%s', (_case, common, newer, older, expected) => {
  expect(show(mergeTexts(common && read(common), read(newer), read(older))).join(' | ')).toBe(expected)
})

test('blocks without an id of their own are known by what they hold', () => {
  const line = (text: string, id?: string) => ({ id, type: 'paragraph', content: [{ type: 'text', text }] })
  const common = [line('Up.'), line('Rain.'), line('Rain.'), line('Tea.', 'a'), line('Bed.', 'a')]
  const joined = mergeTexts(common, [...common, line('Sun.')], common.slice(1))
  expect(show(joined)).toEqual(['Rain.', 'Rain.', 'Tea.', 'Bed.', 'Sun.'])
})

function read(lines: string[]): EntryBlock[] {
  const open: EntryBlock[] = [{ children: [] }]
  for (const line of lines) {
    const [, indent = '', id, tick, photo, words] = line.match(/^( *)(\w+) ?(?:\[(.)\] )?(?:\((\w*)\))?(.*)$/) ?? []
    const content = words ? [{ type: 'text', text: words, styles: {} }] : []
    const block: EntryBlock = { id, type: 'paragraph', props: {}, content, children: [] }
    if (tick) Object.assign(block, { type: 'checkListItem', props: { checked: tick === 'x' } })
    if (photo !== undefined) Object.assign(block, { type: 'image', props: { url: photo }, content: undefined })
    open.length = indent.length / 2 + 1
    open.at(-1)?.children?.push(block)
    open.push(block)
  }
  return open[0]?.children ?? []
}

function show(blocks: EntryBlock[], indent = ''): string[] {
  return blocks.flatMap(({ type, props, content, children = [] }) => {
    const tick = type === 'checkListItem' ? `[${props?.checked ? 'x' : ' '}] ` : ''
    const own =
      type === 'image' ? `(${props?.url})` : tick + (content as { text: string }[]).map((run) => run.text).join('')
    return [indent + own, ...show(children, `${indent}  `)]
  })
}

// Random texts. Each word, photo and tick in them is written once, so that it can be followed into the joined text.

test('nothing is lost, doubled or brought back in 500 random texts', () => {
  for (let seed = 1; seed <= 500; seed++) {
    const chance = createChance(seed)
    const common = rewrite([], 'c', chance.between(0, 19), chance)
    const newer = rewrite(common, 'n', chance.between(1, 8), chance)
    const older = rewrite(common, 'o', chance.between(1, 8), chance)
    const joined = mergeTexts(common, newer, older)
    expect(findFaults(common, newer, older, joined), `seed ${seed}`).toEqual([])
    for (const known of [newer, older, mergeTexts(common, older, newer)]) {
      expect(plain(mergeTexts(common, joined, known)), `joined again, seed ${seed}`).toEqual(plain(joined))
    }
  }
})

function findFaults(common: EntryBlock[], newer: EntryBlock[], older: EntryBlock[], joined: EntryBlock[]): string[] {
  const faults: string[] = []
  const ids = [...walkBlocks(joined)].map(({ id }) => id)
  if (new Set(ids).size !== ids.length) faults.push('an id stands twice')
  const [before, here, there] = [common, newer, older].map(
    (text) => new Map([...walkBlocks(text)].map((block) => [block.id, block])),
  ) as [Blocks, Blocks, Blocks]
  const standing = [...walkBlocks(joined)].flatMap(writtenIn)
  for (const id of new Set([...before.keys(), ...here.keys(), ...there.keys()])) {
    const [was, ours, theirs] = [before.get(id), here.get(id), there.get(id)]
    const isJoined = own(ours) !== own(was) && own(theirs) !== own(was)
    for (const word of new Set([was, ours, theirs].flatMap(writtenIn))) {
      const [stood, isHere, isThere] = [was, ours, theirs].map((block) => writtenIn(block).includes(word))
      const times = standing.filter((other) => other === word).length
      if ((!stood || (isHere && isThere)) && times === 0) faults.push(`${word} is lost`)
      if (stood && !(isHere && isThere) && !isJoined && times > 0) faults.push(`${word} came back`)
      if (!isJoined && times > 1) faults.push(`${word} stands twice`)
    }
  }
  return faults
}

type Blocks = Map<string | undefined, EntryBlock>
const own = (block: EntryBlock | undefined) => JSON.stringify({ ...block, children: [] })
const plain = (blocks: EntryBlock[]) => JSON.parse(JSON.stringify(blocks))
/** Words and addresses are a writer's letter and a number; a tick counts as one of its block. */
const writtenIn = (block: EntryBlock | undefined): string[] => [
  ...(own(block).match(/\b[cno]\d+\b/g) ?? []),
  ...(block?.props?.checked ? [`tick of ${block.id?.split('~')[0]}`] : []),
]

/** The text after some changes by one writer. */
function rewrite(text: EntryBlock[], writer: string, changes: number, chance: Chance): EntryBlock[] {
  const blocks = structuredClone(text)
  let count = 0
  const word = () => `${writer}${++count}`
  const run = (styles = {}) => {
    const end = chance.pick(['. ', '! ', ' 🌊 ', ' 👩‍💻 '])
    return { type: 'text', text: `${word()} ${word()}${end}`, styles }
  }
  const link = () => ({ type: 'link', href: `https://${word()}`, content: [run()] })
  const words = (): unknown[] => [run(), chance.pick([run, link])(), run({ bold: true })].slice(chance.between(0, 2))
  const row = () => ({ cells: [words(), words()].map((content) => ({ type: 'tableCell', props: {}, content })) })
  const kinds: (() => EntryBlock)[] = [
    () => ({ type: 'paragraph', props: { textColor: 'default' }, content: chance.happens(2 / 3) ? words() : [] }),
    () => ({ type: 'heading', props: { level: 2 }, content: words() }),
    () => ({ type: 'bulletListItem', props: {}, content: words() }),
    () => ({ type: 'checkListItem', props: { checked: false }, content: words() }),
    () => ({ type: 'table', props: {}, content: { type: 'tableContent', rows: [row(), row()] } }),
    () => ({ type: 'image', props: { url: chance.pick(['', word()]), caption: '' } }),
  ]
  for (; changes > 0; changes--) {
    const lists = [blocks, ...[...walkBlocks(blocks)].map(({ children = [] }) => children)]
    const list = chance.pick([blocks, chance.pick(lists)])
    const place = chance.between(0, list.length)
    const block = list[place]
    const what = chance.between(0, 9)
    if (!block || what < 3) {
      list.splice(place, 0, { id: `${writer}-${++count}`, ...chance.pick(kinds)(), children: [] })
    } else if (what < 5) {
      const { props = {}, content } = block
      if (block.type === 'image') props[props.url ? 'caption' : 'url'] = word()
      else if (Array.isArray(content)) content.push(...words())
      else (content as { rows: unknown[] }).rows.push(row())
    } else if (what === 5) {
      if (Array.isArray(block.content)) block.content.splice(0, 1, run())
    } else if (what === 6) {
      if (block.type === 'checkListItem') block.props = { checked: !block.props?.checked }
      else if (block.type === 'paragraph') block.props = { textColor: chance.pick(['red', 'blue']) }
    } else {
      list.splice(place, 1)
      if (what === 7) list.splice(place, 0, ...(block.children ?? []))
      if (what > 7) chance.pick([blocks, list, list[0]?.children ?? list]).push(block)
    }
  }
  return blocks
}

test('a day of 10,000 words is joined in no time', () => {
  const write = (writer: string, every: number): EntryBlock[] =>
    Array.from({ length: 200 }, (_, place) => {
      const text = Array.from({ length: 50 }, (_, n) => `${place % every ? '' : writer}word${n}`).join(' ')
      return {
        id: `${place}`,
        type: 'paragraph',
        props: {},
        content: [{ type: 'text', text, styles: {} }],
        children: [],
      }
    })
  const texts = [write('c', 1), write('n', 3), write('o', 3)] as const
  // It takes a few milliseconds, and on a busy machine still not this long.
  const times = Array.from({ length: 9 }, () => {
    const start = performance.now()
    mergeTexts(...texts)
    return performance.now() - start
  })
  expect(Math.min(...times)).toBeLessThan(200)
})
