/**
 * Recognises what the first words of a sentence say: whether another part of the day begins, whether the sentence
 * continues the one before it, and whether the writer did something.
 */

/** Matches a sentence that begins another part of the day, such as "In the evening I called Mum". */
export const LATER_IN_DAY = new RegExp(
  `^(?:then |and |later,? )?(?:${[
    'in the (?:morning|afternoon|evening)|at (?:noon|night|lunch|work)|after (?:work|lunch|dinner|school|that)',
    'this (?:morning|afternoon|evening)|tonight',
    'am (?:vormittag|nachmittag|abend)|nachmittags|abends|mittags|nach der arbeit|heute (?:morgen|abend|nachmittag)',
    "ce (?:matin|midi|soir)|cet après-midi|l'après-midi|le soir|après le (?:travail|déjeuner)",
    '早上|上午|中午|下午|晚上',
  ].join('|')})`,
  'iu',
)

/** Matches a sentence that continues the one before it, such as "She laughed" or "Then we left". */
export const CONTINUATION = new RegExp(
  `^(?:${[
    'he|she|they|it|we|that|this|then|so|but|and|also|nobody|afterwards|on the way|at home',
    'when (?:i|we|he|she) (?:came|got|woke)',
    'er|sie|es|das|dann|danach|aber|und|wir',
    'il|elle|ils|elles|ça|cela|mais|et|puis|ensuite',
    '然后|但是|不过|他|她|我们',
  ].join('|')})(?!\\p{L})`,
  'iu',
)

export const timesOfDay = new Set(
  `today tonight yesterday this the morning afternoon evening night noon heute gestern am morgen vormittag nachmittag abend nacht
  aujourd hui hier ce le matin midi soir nuit 今天 昨天 早上 上午 中午 下午 晚上`.split(/\s+/),
)

/** Verbs at the beginning of a diary's sentences. The writer often leaves out "I", as in "Slept badly." */
export const diaryVerbs = `slept woke ran went walked had met saw made got took felt cooked baked read watched played practised practiced finished
  started wrote called rang bought cleaned worked drove cycled swam climbed hiked tried decided stayed talked argued told
  showed visited helped planted sowed drew painted ate drank cried laughed missed spent came left learned booked signed
  unpacked packed moved put sent answered presented carried picked fixed borrowed sorted didn couldn wasn
  flew rode waited sold listened sang danced phoned texted apologised apologized found lost broke repaired tidied built watered
  studied stopped quit passed failed won celebrated skipped caught ordered thought spoke asked remembered forgot arrived
  returned joined gave brought kept threw hugged invited taught received paid resigned mowed ironed fed collected dropped enjoyed lay sat stood hung
  fell learnt applied voted queued adopted turned burned burnt dreamed dreamt wanted needed cancelled canceled hosted organised organized`

const diaryVerbSet = new Set(diaryVerbs.split(/\s+/))

const FIRST_WORD = /^(?:(?:finally|just|almost|nearly) )?(\p{L}+)['’, ]/iu

/** Returns whether a sentence begins with a verb and leaves out "I", as in "Finally finished the report". */
export function startsWithDiaryVerb(sentence: string): boolean {
  const [, firstWord = ''] = sentence.match(FIRST_WORD) ?? []
  return diaryVerbSet.has(firstWord.toLowerCase()) || /^did not /i.test(sentence)
}
