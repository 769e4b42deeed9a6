/**
 * Lines that people may write in a journal, with characters that also have a meaning in Markdown or HTML. Tests type,
 * paste, store, show and export these lines, and expect the same text back.
 */
export const LINES_WITH_SPECIAL_CHARACTERS = [
  // Dates and numbers that don't begin a list
  '24. 12. 2026 Heiligabend bei Oma',
  '24. 12. 2026. Badnjak',
  '1. 1. 2027 Neujahr',
  '12. Mai Sonne',
  '01. Januar Regen',
  '3. - 5. Januar in Rom',
  '1986. What a year',
  // Ranges
  '5~6 Stunden, sonntags 7~8',
  '~10 euros, ~20 km, 9:15-10:30',
  // Arithmetic
  'bench 3*10, squats 4*12',
  '2*3*2=12 and 2 * 3 * 2 = 12',
  'x_1 and x_2, 5 < 6 > 4, 3^2',
  // Angle brackets
  'Dear <Ana>, I fixed the <footer> and a List<string>',
  'if a<b and c>d then stop <!-- never -->',
  // Paths, code and URLs
  'C:\\_temp\\*new and /home/_old_/a.txt',
  'snake_case and other_case, AT&T &copy; &amp;',
  'https://example.org/a_b_c?d=*e*&f=~g~',
  'It ends with a backslash \\',
  // Dialogue and brackets
  '[Anna]: hello',
  '— ¿Vienes? — No, [sic](my own words here) [1][2]',
  // Smileys with characters that have a meaning in Markdown
  'so :-) <3 >:-( ^_^ *_* ¯\\_(ツ)_/¯',
  // Other scripts
  '注意：明天去湖边，睡了5~6小时，周日7~8',
  '3. במאי <ירד גשם> 2*3*4',
]

/**
 * Lines with bold parts, as an entry stores them. Markdown can't easily express them, because the bold part begins or
 * ends with a space or punctuation, or in the middle of a word.
 */
export const PARTLY_BOLD_LINES = [
  ['I was', { bold: ' very' }, ' happy'],
  ['I was ', { bold: 'very ' }, 'happy'],
  ['so', { bold: 'mewhere' }, ' else'],
  [{ bold: '“Stop!”' }, 'she said'],
  [{ bold: '注意：' }, '明天去湖边'],
].map((line) => line.map(toStoredText))

function toStoredText(part: string | { bold: string }) {
  if (typeof part === 'string') return { type: 'text', text: part, styles: {} }
  return { type: 'text', text: part.bold, styles: { bold: true } }
}
