import { expect, test } from 'vitest'
import { validateChapterDocumentForPeriod } from '#shared/chapter-document.ts'
import { answerChapter } from './chapter.ts'

const MONTH = [
  ['04', 'First run of the year', 'First run of the year, and my legs felt borrowed. I was proud all day.'],
  ['05', 'Lunch with Ana', 'Lunch with Ana at the Greek place. She is moving to Lisbon, and I will miss her.'],
  ['08', 'Ran 12 km by the river', 'Ran 12 km by the river. Nobody was there but a heron and me.'],
  ['09', 'Piano lesson', 'Piano lesson. I realised that I had stopped counting on my fingers.'],
  ['12', 'Ran in the rain', 'Ran in the rain. It was better than I had thought, and I want to remember that.'],
  ['12', 'Ana has borrowed my bicycle', 'Ana has borrowed my bicycle again. She says it likes her better.'],
  [
    '17',
    'Practised until ten',
    'Practised the piano until ten. The neighbour clapped, and I was so happy that I laughed.',
  ],
  ['20', 'Soup', 'Soup, and then more soup.'],
  ['21', 'Last run of the month', 'Last run of the month, slowly. My knee said nothing.'],
  ['28', 'Took Ana to the airport', 'Took Ana to the airport. I waved until I could not tell which of them was her.'],
]

function writeChapter(month: string[][], threadNames: string[], minItems = 3) {
  const moments = month.map(([day, name, content], i) => ({
    citation_key: `S${i + 1}`,
    date: `2027-01-${day}`,
    name,
    summary: '',
    content,
    images: i < 4 ? [{ image_key: 'I1' }] : [],
  }))
  const threads = threadNames.map((name, i) => ({
    citation_key: `S${month.length + i + 1}`,
    name,
    linked_entry_count: 4,
  }))
  const statistics = {
    total_moments: month.length,
    active_days: month.length,
    distinct_related_threads: threadNames.length,
  }
  const sources = JSON.stringify({ period: { kind: 'month', key: '2027-01' }, statistics, moments, threads })
  const schema = { properties: { scenes: { minItems } } }
  return answerChapter({
    model: 'm',
    messages: [{ role: 'user', content: `The chapter.\n\n<synthesis_sources>\n${sources}\n</synthesis_sources>` }],
    response_format: { type: 'json_schema', json_schema: { name: 'chapter_document_v1', schema, strict: true } },
  })
}

/** Validates a chapter in its stored form, which has neither source keys nor image keys. */
const isValid = (chapter: ReturnType<typeof writeChapter>) => {
  const scenes = chapter.scenes.map(({ sourceKeys, imageKeys, ...scene }) => scene)
  return validateChapterDocumentForPeriod({ ...chapter, scenes }, { kind: 'month', key: '2027-01' }) !== null
}

test('writes a scene for each main thread, one with a timeline, one with figures and one with a quote', () => {
  const chapter = writeChapter(MONTH, ['running', 'Ana', 'Piano'])
  expect(isValid(chapter)).toBe(true)
  expect(chapter.title).toBe('Running, Ana and the Piano')
  expect(chapter.scenes.map(({ title }) => title)).toEqual(['Running', 'Ana', 'Piano'])
  const extrasOfScenes = chapter.scenes.map((scene) =>
    [scene.timeline, scene.figures, scene.pullQuote].findIndex(Boolean),
  )
  expect(extrasOfScenes).toEqual([0, 1, 2])
})

test('cites each moment once, shows each image once, and uses no "I" or "you" outside of quotations', () => {
  const { title, summary, scenes } = writeChapter(MONTH, ['Running', 'Ana', 'Piano'])
  const prose = scenes.flatMap(({ paragraphs }) => paragraphs).join('\n')
  const cited = Array.from(prose.matchAll(/\]\(citation:(S\d+)\)/g), ([, key]) => key)
  expect(cited).toHaveLength(new Set(cited).size)
  expect(scenes.flatMap(({ imageKeys }) => imageKeys)).toEqual(['I1'])
  const textWithoutQuotes = [title, summary, prose, ...scenes.map((scene) => scene.title)]
    .join('\n')
    .replace(/“[^”]*”/g, '')
  expect(textWithoutQuotes).not.toMatch(/\b(?:I|me|my|we|our|you|your)\b/)
})

test('keeps the capital letter of a name within a sentence, and the meaning of "asked me"', () => {
  const moments = [
    ['04', 'Biscuit ate a shoe', 'Biscuit ate a shoe. It was new.'],
    ['05', 'Tom asked me to marry him', 'Tom asked me to marry him. In the rain.'],
    ['06', 'The floor is done', 'The floor is done.'],
  ]
  const [scene] = writeChapter(moments, ['Biscuit', 'Theo'], 1).scenes
  expect(scene?.paragraphs.join()).toContain('On 4 January, [Biscuit ate a shoe]')
  expect(scene?.paragraphs.join()).not.toContain('asked to marry him')
  expect(scene?.paragraphs.join()).toContain('[the floor is done]')
})

test('keeps the capital letter of a German noun, also if a thread has an English name', () => {
  const moments = [['04', 'Streit mit Markus', 'Streit mit Markus wegen des Geldes.']]
  const [scene] = writeChapter(moments, ['My thesis notes'], 1).scenes
  expect(scene?.paragraphs.join()).toContain('[Streit mit Markus]')
})

test.each([
  ['one scene', [['04', 'Rain', 'Rain.']], [], 1],
  ['two scenes', [['04', 'Rain', 'Rain.']], [], 2],
  ['a name that makes no sense without "I"', [['04', 'What I want', 'What I want is sleep.']], ['Sleep'], 1],
  [
    'German',
    [['04', 'Erste Klavierstunde', 'Meine erste Klavierstunde heute. Ich war sehr stolz auf mich.']],
    ['Klavier'],
    1,
  ],
  ['Chinese', [['04', '第一节钢琴课', '今天上了第一节钢琴课，我很开心。']], ['钢琴'], 2],
])('writes a chapter for a month with a single moment: %s', (_what, month, threadNames, minScenes) => {
  const chapter = writeChapter(month, threadNames, minScenes)
  expect(isValid(chapter)).toBe(true)
  expect(chapter.scenes.length).toBeGreaterThanOrEqual(minScenes)
})

test("doesn't change a moment's name in a language that it can't read", () => {
  const { scenes } = writeChapter([['04', 'El libro que me regaló Carlos', 'Me ha encantado.']], [], 1)
  expect(scenes[0]?.title).toBe('El libro que me regaló Carlos')
})

test('splits a single moment between two scenes without repeating it', () => {
  const day = [
    '27',
    'Lena and I cooked',
    'Lena and I cooked a big soup for all. My brother told us that he will move away.',
  ]
  const { scenes } = writeChapter([day], ['Lena', 'Mum'], 2)
  expect(scenes.map(({ paragraphs: [prose = ''] }) => prose.match(/“(.*)”/)?.[1])).toEqual([
    'Lena and I cooked a big soup for all.',
    'My brother told us that he will move away.',
  ])
})
