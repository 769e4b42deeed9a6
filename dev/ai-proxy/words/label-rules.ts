import type { Language } from '../reading/language.ts'
import { commonWordsOfOtherLanguages } from './common-words.ts'
import { diaryVerbs } from './sentence-starts.ts'

/** The rules that turn a sentence into a short label for a moment, in one language. */
export interface LabelRules {
  /** Matches beginnings of a sentence that aren't needed in a label, such as "Yesterday I had a". */
  openers: RegExp
  /** Matches an event such as "birthday". The groups `textBefore` and `peopleAndPlace` contain the text around it. */
  event: RegExp
  /** Matches words such as "had to". After them, "run" and "call" are verbs and not events. */
  beforeVerb: RegExp
  /** Words that can't be part of an event's name, such as "a", "had" and "with". */
  neverBeforeEvent: Set<string>
  /** Matches vague words at the beginning of a label, such as "It was". */
  vagueStart: RegExp
  /** Words with which a label can't end, such as "with" and "the". */
  neverAtEnd: Set<string>
}

const NOTHING = /(?!)/

const toSet = (words: string) => new Set(words.split(/\s+/))

const createStartPattern = (...parts: string[]) => new RegExp(`^(?:${parts.join('|')})`, 'iu')

const WORD = "[\\p{L}\\p{N}'’-]+"

interface EventWords {
  events: string
  /** Words that connect an event with its people or its place, such as "with" in "dinner with Tom". */
  prepositions: string
  articles: string
  /**
   * Matches people or a place, such as "old colleagues". It must match the whole phrase, because "dinner with old"
   * would make no sense.
   */
  companions: string
}

/** Returns the pattern for an event with up to two details after it: "dinner with Tom at the Thai place". */
function createEventPattern({ events, prepositions, articles, companions }: EventWords): RegExp {
  const eventInAnyCase = events.replace(FIRST_LETTERS, (letter) => `[${letter}${letter.toUpperCase()}]`)
  const event = `(?:${eventInAnyCase})(?: (?:${events}))?`
  const wordStart = '(?<![\\p{L}-])'
  const wordEnd = '(?![\\p{L}-])'
  const detail = ` (?:${prepositions}) ?(?:(?:${articles}) ?)?(?:${companions})`
  const pattern = [
    '^(?<textBefore>.*?)',
    `${wordStart}(?<event>${event})${wordEnd}`,
    `(?<peopleAndPlace>(?:${detail}){0,2})`,
  ].join('')
  return new RegExp(pattern, 'u')
}

/** Matches the first letter of each alternative in a pattern. */
const FIRST_LETTERS = /(?<=^|[|(:])\p{Ll}/gu

const ENGLISH_NEVER_AT_END = `a an the and or but if of to in on at by for with from as is are was were be that which who whose his her my our their its this
  these those so than i it he she we they has have had not no up out into about without myself before after because when along over
  around very more just until like all through me us him them how what why who today tonight yesterday since while where
  beside behind near between under during against towards across`

/**
 * Returns a pattern for the words after a preposition, such as "old colleagues", "Tom and Ana" or "setting boundaries".
 * The match ends before the next verb or common word.
 */
function createEnglishCompanionPattern(): string {
  const endWords = [
    ...ENGLISH_NEVER_AT_END.split(/\s+/),
    ...diaryVerbs.split(/\s+/),
    '\\p{L}+ed|again|together|afterwards|later|tomorrow|did|will|would',
  ].join('|')
  const notAnEndWord = `(?!(?:${endWords})(?!\\p{L}))`
  const upToThreeMoreWords = `(?: ${notAnEndWord}${WORD}){0,3}`
  const secondName = `(?: and \\p{Lu}${WORD})?`
  return WORD + upToThreeMoreWords + secondName
}

const english: LabelRules = {
  openers: createStartPattern(
    '(?:so|and|but|then|well|ok|okay|anyway|later|also|finally|afterwards|today(?! was)|tonight|yesterday),? ',
    // Matches "In the evening" and "At work".
    "(?:this|in the|on \\w+) (?:morning|afternoon|evening|night),? |at (?:noon|night|lunch|last|home|work|\\w+ o'clock|\\w+(?= (?:i|we)\\b)),? ",
    // Matches "After lunch", "On Monday" and "On the way home".
    '(?:after|before) (?:work|lunch|dinner|breakfast|school),? |on (?:\\w+day|the way \\w+),? ',
    // Matches "I" and "We've just".
    "(?:i|we)(?:['’]ve|['’]m| have| had| am| are| was| were)? (?:just |finally |also |really |then |even )?",
    '(?:it|there) was ',
    // Matches "Had a", but nothing in "Had to cancel" and "Had enough".
    'had (?:(?:a|an|my|the|our|another|some) |(?!to\\b|been\\b|not\\b|enough\\b|\\w+(?:ed|en)\\b))',
    '(?:got|took|did|gave|made) (?:a|an|another|some) ',
    // Matches "My" only if a single word follows, as in "My birthday".
    '(?:a|an|another|some) |(?:my|our|the) (?=[\\p{L}-]+$)',
  ),
  event: createEventPattern({
    events: `lessons?|class|course|exam|test|appointment|meeting|interview|birthday|party|wedding|funeral|concert|dinner|lunch|breakfast|brunch|picnic|visit|trip|holiday|walk|hike|run|race|date|call|surgery|operation|match|game|rehearsal|presentation|workshop|session|anniversary|graduation|argument|checkup|scan`,
    prepositions: 'with|at|for|in|of|to|from|about|on',
    articles: 'the|my|a|an|our|his|her|their',
    companions: createEnglishCompanionPattern(),
  }),
  beforeVerb:
    /(?:\bto|\bwill|\bwould|\bcould|\bcan|\bdid|n['’]t|\bi|\bwe|\bthey|\byou|\bme|\bhim|\bher|\bthem|\blet['’]s) $/i,
  neverBeforeEvent: toSet(
    `a an the my our his her their this that another some i we he she they it and or but to for of in on at with from by after before
    had have has was were is are am got went took made did gave since during then than as about into not no when if while because so
    finally just today back early late every morning afternoon evening`,
  ),
  vagueStart:
    /^(?:he|she|it|that|this|there|they|is|was|will|would|could|should|must|can|don['’]t|didn['’]t|can['’]t|what an?|today was|think|guess|know|am|have|had)\b/i,
  neverAtEnd: toSet(ENGLISH_NEVER_AT_END),
}

const GERMAN_TIMES = [
  '(?:heute |gestern )?(?:am )?(?:\\p{L}*morgen|früh|mittag|nachmittag|\\p{L}*abend|\\p{L}{2,}tag)',
  '(?:heute|gestern)(?! (?:früh|morgen|mittag|nachmittag|abend))',
  'nach (?:der arbeit|dem essen|dem frühstück)',
  'dann|danach|später|nachmittags|abends|morgens|mittags',
].join('|')
const GERMAN_HELPERS = '(?:hatten?|habe|haben|war(?:en)?|bin|sind|ging(?:en)?)'

const german: LabelRules = {
  openers: createStartPattern(
    // Keep the time if a verb follows: "Heute hat Mama angerufen" makes no sense without "Heute".
    `(?:${GERMAN_TIMES}),? (?!(?:hat|hatte|wurden?|wird|kam|kommt|gab|rief|wollten?|mussten?|konnten?|sollten?|durften?) )`,
    '(?:und|aber|also|endlich),? ',
    // Matches "Hatte ich" and "Wir waren".
    `(?:${GERMAN_HELPERS} (?:ich|wir)|(?:ich|wir) ${GERMAN_HELPERS}|habe|haben|bin) (?:(?:mich|mir|uns) )?`,
    // Matches "Hatte meinen".
    '(?:hatten?|habe|haben|war(?:en)?) (?:(?:eine?|meine?)[mnr]? |(?:den|die|das) (?!ganze))?',
    '(?:ist|sind) (?:(?:der|die|das|meine?) |(?=nichts|wieder))',
    '(?:schon wieder|noch|(?:den|die|das) ganzen? (?:tag|vormittag|nachmittag|morgen|abend|nacht|woche|wochenende)) ',
    'eine?[mnr]? ',
  ),
  event: createEventPattern({
    events:
      '\\p{L}*(?:stunde|unterricht|termin|prüfung|klausur|geburtstag|hochzeit|beerdigung|konzert|abendessen|mittagessen|frühstück|spaziergang|besuch|reise|ausflug|wanderung|treffen|gespräch|party|feier|urlaub|operation|probe|streit|präsentation|sitzung|umzug)',
    prepositions: 'mit|bei|im|in|von|am|beim|für|zum|zur|nach|an|wegen|aus|seit|über|vor|auf|durch',
    articles: 'der|die|das|dem|den|des|meine?[mnr]?|eine?[mnr]?|unsere?[mnr]?|seine?[mnr]?|ihre?[mnr]?',
    // Match all words up to the noun: "alten Kollegen".
    companions: `(?:\\p{Ll}+ ){0,2}\\p{Lu}[\\p{L}-]+(?: (?:und )?\\p{Lu}[\\p{L}-]+)?|${WORD}`,
  }),
  beforeVerb: NOTHING,
  neverBeforeEvent: toSet(
    `ein eine einen einem einer der die das den dem des mein meine meinen meinem meiner ich wir er sie es und oder aber zu zum zur für
    von im in am auf mit bei nach vor hatte habe haben war waren bin ist sind ging heute endlich dann dass wegen beim gestern wieder nur abends morgens
    nachmittags mittags danach dann noch morgen vormittag mittag nachmittag abend`,
  ),
  vagueStart:
    /^(?:ich )?(?:er|sie|es(?! (?:regnet|schneit))|das|um|weil|dass|ob|wenn|damit|ist|war|soll|muss|kann|will|wollte|sollte|musste|konnte|weiß|glaube)(?!\p{L})/iu,
  neverAtEnd: toSet(
    `ein eine einen einem einer der die das den dem des mein meine meinen meinem meiner ich wir er sie es und oder aber zu zum zur für
    von im in am auf mit bei nach vor war ist bin habe haben hat hatte nicht so sehr dass als wie um an aus wenn heute gestern mir mich uns
    über unter durch beim wegen ob noch`,
  ),
}

const french: LabelRules = {
  openers: createStartPattern(
    "(?:aujourd['’]hui|hier|puis|ensuite|et|mais|alors|enfin),? ",
    '(?:ce (?:matin|midi|soir)|cet après-midi|le (?:matin|soir)|cette nuit|après le (?:travail|déjeuner|dîner)),? ',
    "j['’]ai (?:eu |fait |passé )?|(?:nous avons|on a) (?:eu |fait |passé )?|je suis |c['’]était ",
    '(?:un|une|des) ',
  ),
  event: createEventPattern({
    events:
      'cours|leçon|rendez-vous|examen|anniversaire|mariage|enterrement|concert|dîner|déjeuner|promenade|balade|visite|voyage|réunion|entretien|fête|randonnée|séance|répétition|dispute|opération|soirée|course',
    prepositions: "de|d['’]|avec|chez|à|au|aux|en|dans|du|pour",
    articles: "la|le|les|mon|ma|mes|l['’]|un|une|son|sa|ses|notre|nos",
    companions: `(?:(?:petit|grand|nouveau|nouvel|vieux|vieil|bon|beau|premier|dernier|petite|grande|nouvelle|vieille|bonne|belle|première|dernière)s? )?${WORD}(?: (?:et )?\\p{Lu}${WORD}| (?:du|des|de la) ${WORD})?`,
  }),
  beforeVerb: NOTHING,
  neverBeforeEvent: toSet(
    `un une le la les des du de mon ma mes notre nos ce cette je nous on il elle et ou mais à au aux en dans pour par avec sans ai a
    avons eu fait suis est sont était pas après avant chez j'ai l' l’ d' d’`,
  ),
  vagueStart: /^(?:il|elle|ça|cela|c['’]est|ce|est|était|dois|peux|veux|sais|crois)(?!\p{L})/iu,
  neverAtEnd: toSet(
    `un une le la les des du de mon ma mes notre nos ce cette je nous on il elle et ou mais à au aux en dans pour par avec sans ai a
    est sont était pas que qui très plus se sur long hier`,
  ),
}

/** In a language that this service can't analyse, a label is simply the first words of a clause. */
const other: LabelRules = {
  openers: NOTHING,
  event: NOTHING,
  beforeVerb: NOTHING,
  neverBeforeEvent: new Set(),
  vagueStart: NOTHING,
  neverAtEnd: toSet(commonWordsOfOtherLanguages),
}

export const labelRules: Record<Exclude<Language, 'zh'>, LabelRules> = { en: english, de: german, fr: french, other }
