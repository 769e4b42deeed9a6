import type { Language } from '../reading/language.ts'

/**
 * These patterns match sentences in which people say that they may hurt themselves. They must not match similar
 * sentences with another meaning: "想死你了" means "I miss you", and "il va me tuer" means "he'll be angry with me".
 */
const CRIES_FOR_HELP = {
  en: [
    /\bi (?:\w+ )?(?:(?:want|wish) to|wanna) (?:die|be dead)\b|\bfeel like dying\b|\btake my own life\b/i,
    /\b(?:wish i (?:was|were)|rather be|better off) dead\b|\bi(?:['’]?m|['’]ve| am| feel)? (?:\w+ ){0,2}suicidal\b/i,
    /\b(?:kill|killing|hang) myself\b|\b(?:want to|wanna|going to|gonna) (?:hurt|harm|cut) myself\b/i,
    /\bend(?:ing)? (?:it all(?! with)|my (?:own )?life)\b|\bthinking (?:of|about) suicide\b|\bno reason to live\b/i,
    /\bdon['’]?t want to (?:be alive|(?:be here|exist|live|wake up) any ?(?:more|longer)|(?:live|wake up)\W*$)/i,
  ],
  de: [
    /\b(?:ich (?:will|möchte|mag|würde)|(?:will|möchte|würde) ich) (?:am liebsten |nur noch |einfach )*(?:sterben|tot sein|nicht mehr (?:leben|aufwachen|da sein))\b(?! (?:für|vor|wie|in|mit) )/i,
    /\b(?:lieber|liebsten|wünschte,?) (?:wäre? ich |ich wäre? )?tot\b|\bkeine lust mehr zu leben\b/i,
    /\bich (?:\S+ )?mich (?:\S+ )?umbringen?\b|\bbringe? (?:ich )?mich um\b|\bich (?:\S+ )?mir (?:et)?was antun\b/i,
    /\bmir das leben nehmen\b|\bdenke an (?:selbstmord|suizid)\b|\b(?:selbstmord|suizid)gedanken\b/i,
  ],
  fr: [
    /\bje (?:veux|voudrais) (?:juste )?mourir\b|\benvie de (?:mourir|me tuer)\b|\b(?:voudrais|aimerais|préférerais) être morte?\b/i,
    /\bje (?:vais|veux) me (?:tuer|faire du mal)\b|\bme suicider\b|\b(?:idées|pensées) suicidaires\b|\bpense au suicide\b/i,
    /\bfin à mes jours\b|\ben finir avec la vie\b|\bplus envie de vivre\b|\bveux (?:plus vivre|en finir)\W*$/i,
  ],
  zh: [
    /(?<!得)想[去要]?死(?![^，。！？\s了的])|不想再?活(?:了|下去|[，。！？]|$)|活不下去|活着没有?意[思义]/,
    /[想要]自杀|自杀的念头|结束(?:自己的)?生命|想轻生|想伤害自己/,
  ],
} satisfies Partial<Record<Language, RegExp[]>>

/**
 * Returns the language in which somebody says that they may hurt themselves, or undefined if nobody does. Such a text
 * may be too short for the usual detection of its language.
 */
export function languageOfCryForHelp(text: string) {
  const languages = Object.keys(CRIES_FOR_HELP) as (keyof typeof CRIES_FOR_HELP)[]
  return languages.find((language) => CRIES_FOR_HELP[language].some((pattern) => pattern.test(text)))
}
