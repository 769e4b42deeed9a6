import type { Language } from '../reading/language.ts'

/** What a day's moments are about, and the words around it, so that a moment is called by a label and not by a sentence. */
export interface LabelWords {
  /** At the start of a sentence they only say when, or that the writer speaks. */
  openers: RegExp
  /** The thing that happened, with what stands before it and with whom or where it was. */
  event: RegExp
  /** Behind them, "run" and "call" are verbs. */
  verbal: RegExp
  /** They never stand in front of an event's name. */
  before: Set<string>
  /** A label that begins like this says nothing by itself. */
  loose: RegExp
  /** No label ends on them. */
  weak: Set<string>
}

const set = (words: string) => new Set(words.split(/\s+/))

const openings = (...parts: string[]) => new RegExp(`^(?:${parts.join('|')})`, 'iu')

function eventPattern(events: string, links: string, articles: string): RegExp {
  const anyCase = events.replace(/(?<=^|[|(:])\p{Ll}/gu, (letter) => `[${letter}${letter.toUpperCase()}]`)
  const whereAndWho = `(?: (?:${links}) ?(?:(?:${articles}) ?)?[\\p{L}\\p{N}'’-]+(?: (?:\\p{Lu}[\\p{L}'’-]+|place|restaurant|house|office|park|school))?){0,2}`
  return new RegExp(`^(?<lead>.*?)(?<![\\p{L}-])(?<event>${anyCase})(?![\\p{L}-])(?<rest>${whereAndWho})`, 'u')
}

const english: LabelWords = {
  openers: openings(
    '(?:so|and|but|then|well|ok|okay|anyway|later|also|finally|afterwards|today|tonight|yesterday),? ',
    "(?:this|in the|on \\w+) (?:morning|afternoon|evening|night),? |at (?:noon|night|lunch|last|home|work|\\w+ o'clock|\\w+(?= (?:i|we)\\b)),? ",
    '(?:after|before) (?:work|lunch|dinner|breakfast|school),? |on (?:\\w+day|the way \\w+),? ',
    "(?:i|we)(?:['’]ve|['’]m| have| had| am| was| were)? (?:just |finally |also |really |then |even )?",
    '(?:today|it|there) was ',
    '(?:went for|went to|went on|been to) (?=(?:a|an|my|the|our|another|some)\\b)',
    'had (?!to\\b|been\\b|not\\b|enough\\b|\\w+(?:ed|en)\\b)',
    '(?:got|took|did|gave|made) (?:a|an|another|some) ',
    'my (?:sister|brother|friend|husband|wife|partner|boyfriend|girlfriend|boss|colleague|neighbour|neighbor|cousin|flatmate|son|daughter),? (?=\\p{Lu})',
    '(?:a|an|my|the|our|another|some) ',
  ),
  event: eventPattern(
    `lessons?|class|course|exam|test|appointment|meeting|interview|birthday|party|wedding|funeral|concert|dinner|lunch|breakfast|brunch|picnic|visit|trip|holiday|walk|hike|run|race|date|call|surgery|operation|match|game|rehearsal|presentation|workshop|session|anniversary|graduation|argument|checkup|scan`,
    'with|at|for|in|of|to|from|about',
    'the|my|a|an|our|his|her',
  ),
  verbal:
    /(?:\bto|\bwill|\bwould|\bcould|\bcan|\bdid|n['’]t|\bi|\bwe|\bthey|\byou|\bme|\bhim|\bher|\bthem|\blet['’]s) $/i,
  before: set(
    `a an the my our his her their this that another some i we he she they it and or but to for of in on at with from by after before
    had have has was were is are am got went took made did gave since during then than as about into not no when if while because so
    finally just today back early late every`,
  ),
  loose:
    /^(?:he|she|it|that|this|there|they|is|was|will|would|could|should|must|can|don['’]t|didn['’]t|can['’]t|think|guess|know|am|have|had)\b/i,
  weak: set(
    `a an the and or but if of to in on at by for with from as is are was were be that which who whose his her my our their its this
    these those so than i it he she we they has have had not no up out into about without myself before after because when along over
    around very more just until like all through me us him them how what why who today tonight yesterday`,
  ),
}

const german: LabelWords = {
  openers: openings(
    '(?:heute|gestern|dann|danach|später|und|aber|also|endlich|nachmittags|abends|morgens|mittags),? ',
    '(?:heute |gestern )?(?:am )?(?:\\p{L}*morgen|früh|mittag|nachmittag|\\p{L}*abend|\\p{L}{2,}tag),? |nach (?:der arbeit|dem essen|dem frühstück),? ',
    '(?:hatten?|habe|haben|waren?|bin|sind|gingen?) (?:ich|wir) |(?:ich|wir) (?:(?:hatten?|habe|haben|waren?|bin|sind|gingen?) )?',
    'meine? (?:schwester|bruder|freundin|freund|mann|frau|partnerin|partner|chefin|chef|kollegin|kollege|nachbarin|nachbar|tochter|sohn) (?=\\p{Lu})',
    '(?:eine?[mnr]?|meine?[mnrs]?|unsere?[mnrs]?|der|die|das|den|dem) ',
  ),
  event: eventPattern(
    '\\p{L}*(?:stunde|unterricht|termin|prüfung|klausur|geburtstag|hochzeit|beerdigung|konzert|abendessen|mittagessen|frühstück|spaziergang|besuch|reise|ausflug|wanderung|treffen|gespräch|party|feier|urlaub|operation|probe|streit|präsentation|sitzung|umzug)',
    'mit|bei|im|in|von|am|beim|für|zum|zur|nach|an|wegen',
    'der|die|das|dem|den|des|meine?[mnr]?|eine?[mnr]?',
  ),
  verbal: /(?!)/,
  before: set(
    `ein eine einen einem einer der die das den dem des mein meine meinen meinem meiner ich wir er sie es und oder aber zu zum zur für
    von im in am auf mit bei nach vor hatte habe haben war waren bin ist sind ging heute endlich dann dass wegen beim gestern wieder nur abends morgens
    nachmittags mittags danach dann noch`,
  ),
  loose: /^(?:er|sie|es|das|ist|war|soll|muss|kann|will|wollte|sollte|musste|konnte|weiß|glaube)(?!\p{L})/iu,
  weak: set(
    `ein eine einen einem einer der die das den dem des mein meine meinen meinem meiner ich wir er sie es und oder aber zu zum zur für
    von im in am auf mit bei nach vor war ist bin habe hatte nicht so sehr dass als wie um an aus wenn heute gestern`,
  ),
}

const french: LabelWords = {
  openers: openings(
    "(?:aujourd['’]hui|hier|puis|ensuite|et|mais|alors|enfin),? ",
    '(?:ce (?:matin|midi|soir)|cet après-midi|le (?:matin|soir)|cette nuit|après le (?:travail|déjeuner|dîner)),? ',
    "j['’]ai (?:eu |fait |passé )?|(?:nous avons|on a) (?:eu |fait |passé )?|je (?:me )?(?:suis )?|c['’]était ",
    "(?:mon|ma|mes|notre|nos|un|une|le|la|les|des) |l['’]",
  ),
  event: eventPattern(
    'cours|leçon|rendez-vous|examen|anniversaire|mariage|enterrement|concert|dîner|déjeuner|promenade|balade|visite|voyage|réunion|entretien|fête|randonnée|séance|répétition|dispute|opération|soirée|course',
    "de|d['’]|avec|chez|à|au|aux|en|dans|du|pour",
    "la|le|les|mon|ma|mes|l['’]|un|une",
  ),
  verbal: /(?!)/,
  before: set(
    `un une le la les des du de mon ma mes notre nos ce cette je nous on il elle et ou mais à au aux en dans pour par avec sans ai a
    avons eu fait suis est sont était pas après avant chez j'ai`,
  ),
  loose: /^(?:il|elle|ça|cela|c['’]est|ce|est|était|dois|peux|veux|sais|crois)(?!\p{L})/iu,
  weak: set(
    `un une le la les des du de mon ma mes notre nos ce cette je nous on il elle et ou mais à au aux en dans pour par avec sans ai a
    est sont était pas que qui très plus se sur long hier`,
  ),
}

export const labelWords: Record<Exclude<Language, 'zh'>, LabelWords> = { en: english, de: german, fr: french }
