import { expect, test } from 'vitest'
import { InvalidMomentRangesError, prepareMomentSource } from './moment-source.ts'

const texts = (markdown: string) =>
  prepareMomentSource(markdown)
    .numbered.split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line).text)

const passages = (markdown: string, ...moments: [number, number][][]) => {
  const ranges = moments.map((some) => ({ source_ranges: some.map(([first, last]) => ({ first, last })) }))
  return prepareMomentSource(markdown)
    .assemble(ranges)
    .map(({ description }) => description)
}

test.each([
  ['sentences', 'Up at six. Ana drove!\\\nWe sang.', ['Up at six.', 'Ana drove!', 'We sang.']],
  ['a list with its marks', '* Bread\n* Milk\n  * Oat', ['* Bread', '* Milk\n  * Oat']],
  ['no half links', 'See [A. B](https://a.b) and `c. d`. Then', ['See [A. B](https://a.b) and `c. d`.', 'Then']],
  ['a full stop within bold words', 'He **left. Ana stayed.** Fine.', ['He **left.', 'Ana stayed.**', 'Fine.']],
  [
    'no half dates and names',
    'Am 24. Dezember mit Dr. Weber und J. R. Ewing. Am 3. 5. 2026 nicht.\\\n31\\. Dezember allein. Um 7.\\\nDann',
    ['Am 24. Dezember mit Dr. Weber und J. R. Ewing.', 'Am 3. 5. 2026 nicht.', '31. Dezember allein.', 'Um 7.', 'Dann'],
  ],
  [
    'no half dates of other forms',
    '3\\. 5. 2026 Regen. Vom 24./25. Dez. 2026 bis 1.Mai. On Sept. 11 we met, z. B. Ana. 24. grudnia tak.\\\n12\\. Sonne.',
    [
      '3. 5. 2026 Regen.',
      'Vom 24./25. Dez. 2026 bis 1.Mai.',
      'On Sept. 11 we met, z. B. Ana.',
      '24. grudnia tak.',
      '12. Sonne.',
    ],
  ],
  [
    'sentences that end or begin with a number',
    'Up at 7. Ran for 1 hr. Ana drove. 2 hours of piano. Bed at 1. 2027 will be better, until approx. 5. Yes.',
    [
      'Up at 7.',
      'Ran for 1 hr.',
      'Ana drove.',
      '2 hours of piano.',
      'Bed at 1.',
      '2027 will be better, until approx. 5.',
      'Yes.',
    ],
  ],
  [
    'sentences that begin with a fraction or a time',
    'Up at 7. 5.2 km by the river. Ana said no. 10 minutes later she came. Um 9. 10.30 Uhr Zug.',
    ['Up at 7.', '5.2 km by the river.', 'Ana said no.', '10 minutes later she came.', 'Um 9.', '10.30 Uhr Zug.'],
  ],
  [
    'no titles without their names behind a time or a number',
    'At 10 Dr. Weber called. We moved to 12 St. Mary Road.',
    ['At 10 Dr. Weber called.', 'We moved to 12 St. Mary Road.'],
  ],
  ['no halves where words are quoted first', '"Ja", sagte Ana bzw. ihr Bruder.', ['"Ja", sagte Ana bzw. ihr Bruder.']],
  [
    'sentences that end with one letter',
    'Dinner with M. Then bed, she and I. Slept at Joe’s. J. snored. ‘J. R. Ewing’ on TV.',
    ['Dinner with M.', 'Then bed, she and I.', 'Slept at Joe’s.', 'J. snored.', '‘J. R. Ewing’ on TV.'],
  ],
  [
    'sentences without capitals',
    'up at 6 a.m. and ran until 9. saw Ana. slept.',
    ['up at 6 a.m. and ran until 9.', 'saw Ana.', 'slept.'],
  ],
  ['lines as they were typed', '3\\*10 \\<b>.\\\n[Ana]: Hi', ['3*10 <b>.', '[Ana]: Hi']],
  [
    'a table as a whole',
    'Two. Plans.\n\n| When | What |\n| - | - |\n| Noon | Ran. Ate. |',
    ['Two.', 'Plans.', '| When | What |\n| - | - |\n| Noon | Ran. Ate. |'],
  ],
  ['a backslash that was written', 'On C:\\\n\nThen', ['On C:\\', 'Then']],
  ['nothing', ' \n', []],
])('a page gives %s', (_case, markdown, units) => {
  expect(texts(markdown)).toEqual(units)
})

test('an empty line is shown where the page has one', () => {
  expect(prepareMomentSource('One. Two.\r\n\r\nThree.').numbered).toBe(
    '{"id":1,"text":"One."}\n{"id":2,"text":"Two."}\n\n{"id":3,"text":"Three."}',
  )
})

test('each moment gets the very words, as they looked', () => {
  expect(
    passages(
      'One.  Two.\n\nThree. Four.',
      [
        [1, 2],
        [3, 3],
      ],
      [[4, 4]],
    ),
  ).toEqual(['One.  Two.\n\nThree.', 'Four.'])
  expect(
    passages(
      'One. Two. Three.',
      [
        [3, 3],
        [1, 1],
      ],
      [[2, 2]],
    ),
  ).toEqual(['One.\n\nThree.', 'Two.'])
  expect(passages('He **left. Ana _stayed. So_ did I.**', [[1, 1]], [[2, 2]], [[3, 3]])).toEqual([
    'He **left.**',
    '**Ana _stayed._**',
    '**_So_ did I.**',
  ])
  expect(passages('5~6 hours. So 7\\*8 and 7~8.', [[1, 1]], [[2, 2]])).toEqual(['5~6 hours.', 'So 7\\*8 and 7~8.'])
  expect(passages('Off? 3. - 5. May.', [[1, 1]], [[2, 2]])).toEqual(['Off?', '3\\. - 5. May.'])
})

test.each([
  [
    'a number twice',
    [
      [1, 2],
      [2, 3],
    ],
    'Source ID 2 was assigned more than once',
  ],
  ['a number that is not there', [[1, 4]], 'Invalid range 1–4; valid IDs are 1–3'],
  ['a range from its end', [[2, 1]], 'Invalid range 2–1; valid IDs are 1–3'],
  ['numbers left out', [[2, 2]], 'Unassigned source IDs: 1, 3'],
] as [string, [number, number][], string][])('%s is refused', (_case, ranges, message) => {
  expect(() => passages('One. Two. Three.', ranges)).toThrow(new InvalidMomentRangesError(message))
})

test('only a first answer may find no moment at all', () => {
  const { assemble } = prepareMomentSource('One.')
  expect(assemble([])).toEqual([])
  expect(() => assemble([], false)).toThrow('Unassigned source IDs: 1')
})
