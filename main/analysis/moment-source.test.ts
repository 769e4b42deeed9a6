import { expect, test } from 'vitest'
import { InvalidMomentRangesError, prepareMomentSource } from './moment-source.ts'

const getUnitTexts = (markdown: string) =>
  prepareMomentSource(markdown)
    .numbered.split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line).text)

const getDescriptions = (markdown: string, ...moments: [number, number][][]) => {
  const ranges = moments.map((some) => ({ source_ranges: some.map(([first, last]) => ({ first, last })) }))
  return prepareMomentSource(markdown)
    .assemble(ranges)
    .map(({ description }) => description)
}

test.each([
  ['sentences', 'Up at six. Ana drove!\\\nWe sang.', ['Up at six.', 'Ana drove!', 'We sang.']],
  ['list items with their markers', '* Bread\n* Milk\n  * Oat', ['* Bread', '* Milk\n  * Oat']],
  ['whole links and code', 'See [A. B](https://a.b) and `c. d`. Then', ['See [A. B](https://a.b) and `c. d`.', 'Then']],
  ['sentences that end inside bold text', 'He **left. Ana stayed.** Fine.', ['He **left.', 'Ana stayed.**', 'Fine.']],
  [
    'whole dates and names',
    'Am 24. Dezember mit Dr. Weber und J. R. Ewing. Am 3. 5. 2026 nicht.\\\n31\\. Dezember allein. Um 7.\\\nDann',
    ['Am 24. Dezember mit Dr. Weber und J. R. Ewing.', 'Am 3. 5. 2026 nicht.', '31. Dezember allein.', 'Um 7.', 'Dann'],
  ],
  [
    'whole dates in other formats',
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
    'whole names with a title after a time or a number',
    'At 10 Dr. Weber called. We moved to 12 St. Mary Road.',
    ['At 10 Dr. Weber called.', 'We moved to 12 St. Mary Road.'],
  ],
  [
    'a whole sentence that begins with a quotation',
    '"Ja", sagte Ana bzw. ihr Bruder.',
    ['"Ja", sagte Ana bzw. ihr Bruder.'],
  ],
  [
    'sentences that end with a single letter',
    'Dinner with M. Then bed, she and I. Slept at Joe’s. J. snored. ‘J. R. Ewing’ on TV.',
    ['Dinner with M.', 'Then bed, she and I.', 'Slept at Joe’s.', 'J. snored.', '‘J. R. Ewing’ on TV.'],
  ],
  [
    'sentences without capital letters',
    'up at 6 a.m. and ran until 9. saw Ana. slept.',
    ['up at 6 a.m. and ran until 9.', 'saw Ana.', 'slept.'],
  ],
  ['typed characters without Markdown escapes', '3\\*10 \\<b>.\\\n[Ana]: Hi', ['3*10 <b>.', '[Ana]: Hi']],
  [
    'a table as a whole',
    'Two. Plans.\n\n| When | What |\n| - | - |\n| Noon | Ran. Ate. |',
    ['Two.', 'Plans.', '| When | What |\n| - | - |\n| Noon | Ran. Ate. |'],
  ],
  ['a backslash that the user typed', 'On C:\\\n\nThen', ['On C:\\', 'Then']],
  ['nothing', ' \n', []],
])('splits a text into %s', (_case, markdown, units) => {
  expect(getUnitTexts(markdown)).toEqual(units)
})

test('keeps empty lines between units', () => {
  expect(prepareMomentSource('One. Two.\r\n\r\nThree.').numbered).toBe(
    '{"id":1,"text":"One."}\n{"id":2,"text":"Two."}\n\n{"id":3,"text":"Three."}',
  )
})

test('gives each moment its part of the original text, with the same formatting', () => {
  expect(
    getDescriptions(
      'One.  Two.\n\nThree. Four.',
      [
        [1, 2],
        [3, 3],
      ],
      [[4, 4]],
    ),
  ).toEqual(['One.  Two.\n\nThree.', 'Four.'])
  expect(
    getDescriptions(
      'One. Two. Three.',
      [
        [3, 3],
        [1, 1],
      ],
      [[2, 2]],
    ),
  ).toEqual(['One.\n\nThree.', 'Two.'])
  expect(getDescriptions('He **left. Ana _stayed. So_ did I.**', [[1, 1]], [[2, 2]], [[3, 3]])).toEqual([
    'He **left.**',
    '**Ana _stayed._**',
    '**_So_ did I.**',
  ])
  expect(getDescriptions('5~6 hours. So 7\\*8 and 7~8.', [[1, 1]], [[2, 2]])).toEqual([
    '5~6 hours.',
    'So 7\\*8 and 7~8.',
  ])
  expect(getDescriptions('Off? 3. - 5. May.', [[1, 1]], [[2, 2]])).toEqual(['Off?', '3\\. - 5. May.'])
})

test.each([
  [
    'a number that is used twice',
    [
      [1, 2],
      [2, 3],
    ],
    'Source ID 2 was assigned more than once',
  ],
  ['a number that does not exist', [[1, 4]], 'Invalid range 1–4; valid IDs are 1–3'],
  ['a reversed range', [[2, 1]], 'Invalid range 2–1; valid IDs are 1–3'],
  ['missing numbers', [[2, 2]], 'Unassigned source IDs: 1, 3'],
] as [string, [number, number][], string][])('rejects %s', (_case, ranges, message) => {
  expect(() => getDescriptions('One. Two. Three.', ranges)).toThrow(new InvalidMomentRangesError(message))
})

test('accepts an empty list of moments only if `allowEmpty` is set', () => {
  const { assemble } = prepareMomentSource('One.')
  expect(assemble([])).toEqual([])
  expect(() => assemble([], false)).toThrow('Unassigned source IDs: 1')
})
