import { expect, test } from 'vitest'
import { describeMoment } from '../reading/moment-descriptions.ts'
import { answerExtraction } from './extraction.ts'

/** Sends an entry as the program does, with a number for each line. Also checks that every line belongs to a moment. */
function extractMoments(page: string) {
  let id = 0
  const listing = page.split('\n').map((text) => (text ? JSON.stringify({ id: ++id, text }) : ''))
  const { moments } = answerExtraction({
    model: 'm',
    messages: [{ role: 'user', content: `# The journal entry\n\n${listing.join('\n')}` }],
  })
  const assignedIds = moments.flatMap(({ source_ranges }) =>
    source_ranges.flatMap(({ first, last }) => Array.from({ length: last - first + 1 }, (_, i) => first + i)),
  )
  expect(assignedIds).toEqual(Array.from({ length: id }, (_, i) => i + 1))
  return moments
}

test.each([
  [
    'each subject of a day',
    `Woke up late and had to run for the bus.

In the afternoon I had my first piano lesson with Mrs. Kowalski.
She gave me a page of scales.

Called Mum in the evening.`,
    ['Woke up late', 'First piano lesson with Mrs Kowalski', 'Called Mum in the evening'],
  ],
  [
    'a whole day in one paragraph',
    `Ran 5k along the canal before work.
Slow, but I did it!
After work I met Sophie at the Italian place and we talked for hours.`,
    ['Ran 5k along the canal before work', 'Met Sophie at the Italian place'],
  ],
  [
    'a list of events',
    `- Ran 5k by the river
- Lunch with Tom at the Greek place`,
    ['Ran 5k by the river', 'Lunch with Tom at the Greek place'],
  ],
  [
    'a list with an announcement',
    `Three good things today:

- the sun on the balcony
- Ana laughed at my joke`,
    ['Three good things'],
  ],
  [
    'headings',
    `# Therapy

We talked about Dad again.

# Evening

Made curry for everyone.`,
    ['Therapy', 'Made curry for everyone'],
  ],
  [
    'headings under a title',
    `# Saturday

## Morning

Ran with Jonas.

## Evening

Made curry for everyone.`,
    ['Ran with Jonas', 'Made curry for everyone'],
  ],
  [
    'the most important sentence, and not the first one',
    `I don't know where to start.\nGrandma died this morning.`,
    ['Grandma died this morning'],
  ],
  ['one word', 'Tired.', ['Tired']],
  [
    'German',
    `Heute hatte ich meine erste Klavierstunde bei Frau Berger.

Abends mit Jonas gekocht.`,
    ['Erste Klavierstunde bei Frau Berger', 'Mit Jonas gekocht'],
  ],
  ['French', `J'ai eu mon premier cours de piano avec Madame Lefèvre.`, ['Premier cours de piano avec Madame Lefèvre']],
  [
    'Chinese',
    `今天上了第一节钢琴课，手指很僵硬。\n\n晚上和朋友小李吃火锅，聊了很久。`,
    ['第一节钢琴课', '和朋友小李吃火锅'],
  ],
])('splits an entry into moments and names them: %s', (_what, page, names) => {
  expect(extractMoments(page).map(({ name }) => name)).toEqual(names)
})

test.each([
  ['A long call with Tom about his new job.', 'Long call with Tom about his new job'],
  ['My first driving lesson in ten years.', 'First driving lesson in ten years'],
  ['Had a good session with my therapist about work.', 'Good session with my therapist about work'],
  ['Dinner with Priya and Dan was lovely.', 'Dinner with Priya and Dan'],
  ["It's been a year since Grandpa died.", "It's been a year since Grandpa died"],
  ['My sister called and we laughed.', 'My sister called'],
  ['Had to cancel the dinner with Ruth.', 'Had to cancel the dinner with Ruth'],
  ['Emma had her first swimming lesson.', 'Emma had her first swimming lesson'],
  ['Met Tom (the one from work) for lunch.', 'Met Tom for lunch'],
  ['Ben and I went to see a film.', 'Ben and I went to see a film'],
  ['It is what it is.', 'It is what it is'],
  ['Grateful for: the sun, a seat on the train.', 'Grateful for the sun'],
  ['Heute ging ich mit Anna ins Kino.', 'Mit Anna ins Kino'],
  ['Heute wurde Jonas operiert.', 'Heute wurde Jonas operiert'],
  ['Lauf am 1. Januar durch den Schnee.', 'Lauf am 1. Januar durch den Schnee'],
  ['Wir wohnen jetzt im 3. Stock.', 'Wir wohnen jetzt im 3. Stock'],
  ['Ran with Ana until 9. Piano at 5.', 'Ran with Ana until 9'],
  ['18:30, football; 20:00, dinner with Tom.', 'Football, dinner with Tom'],
  ['Schon wieder Streit mit Markus wegen des Geldes.', 'Streit mit Markus wegen des Geldes'],
  ['Mein Chef hat gesagt, dass ich befördert werde.', 'Mein Chef hat gesagt, dass ich befördert werde'],
  ['Je ne sais pas si je veux rester à Lyon.', 'Je ne sais pas si je veux rester à Lyon'],
  ['Oggi ho visto i miei amici al parco e abbiamo mangiato un gelato.', 'Oggi ho visto i miei amici al parco'],
  ['我的生日。', '我的生日'],
])('never ends a name in the middle of a phrase: %s', (page, name) => {
  expect(extractMoments(page).map((moment) => moment.name)).toEqual([name])
})

test.each([
  'He terminado el libro que me regaló Carlos. Me ha encantado.',
  'Ho litigato con Marco per i soldi.',
  'Kupiłam rower i książkę. Byliśmy nad jeziorem.',
  'Hôm nay tôi gặp Lan. Chúng tôi nói chuyện rất lâu.',
  'Danas sam vidio Anu i Marka.',
])("doesn't change text in other languages: %s", (page) => {
  expect(extractMoments(page).map(({ summary }) => summary)).toEqual([page])
})

test.each([
  ['I quit my job. Flew to Lisbon with Hannah.', 'You quit your job. You flew to Lisbon with Hannah.'],
  ['Slept badly again. I am tired of my own head.', 'You slept badly again. You are tired of your own head.'],
  ['Up at 7. I ran with M. My legs hurt.', 'Up at 7. You ran with M. Your legs hurt.'],
  ['Ben asked "Am I late?" and I was glad.', 'Ben asked "Am I late?" and you were glad.'],
  ['Halloween. Rose came as a lighthouse.', 'Halloween. Rose came as a lighthouse.'],
  ['Monday. Rose came as a lighthouse.', 'Rose came as a lighthouse.'],
  ['我今天很累，早早睡了。', '你今天很累，早早睡了。'],
])('writes a summary that speaks to the writer: %s', (page, summary) => {
  expect(extractMoments(page)[0]?.summary).toBe(summary)
})

test('summarizes a table by its cells', () => {
  const table = '| When    | What            |\n| ------- | --------------- |\n| Morning | Ran with Jonas. |'
  expect(describeMoment(table)).toEqual({ name: 'Ran with Jonas', summary: 'Morning, Ran with Jonas.' })
})

// Each of these once blocked the service for seconds, or caused an error.
test.each(['my ', '今天我很累', '"Hi." ', 'a', '- '])(
  'reads an entry that only repeats %j',
  (piece) => {
    for (const { name, summary } of extractMoments(piece.repeat(12_000))) {
      expect(name.length).toBeLessThan(96)
      expect(summary.length).toBeLessThan(300)
    }
  },
  2000,
)

test('reads a very long entry in a time that grows with its length, and not with the square of it', () => {
  const measureCpuTime = (paragraphs: number) => {
    const start = process.cpuUsage()
    extractMoments(
      Array.from({ length: paragraphs }, (_, i) => `On page ${i} I wrote about the sea and Ana.`).join('\n\n'),
    )
    return process.cpuUsage(start).user
  }
  measureCpuTime(300) // The first call is slower than all others.
  // Reading ten times the text once took a hundred times as long. Comparing two times makes the test independent of the
  // machine's speed.
  expect(measureCpuTime(3000) / measureCpuTime(300)).toBeLessThan(40)
}, 60_000)
