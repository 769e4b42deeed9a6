import { type DayKey, parseDayKey, toDayKey } from '#shared/day-key.ts'
import { detectLanguage } from './language.ts'
import { normalizeText } from './text.ts'

/** Finds the day or the period that a question is about, in English, German, French and Chinese. */

const LOCALES = ['en', 'de', 'fr'] as const

const localizedNames = (part: 'month' | 'weekday', count: number) => {
  const names = new Map<string, number>()
  for (const locale of LOCALES) {
    const format = new Intl.DateTimeFormat(locale, { [part]: 'long', timeZone: 'UTC' })
    // 1 January 2023 was a Sunday, so the weekdays begin with Sunday.
    for (let i = 0; i < count; i++) {
      const date = part === 'month' ? new Date(Date.UTC(2023, i, 1)) : new Date(Date.UTC(2023, 0, 1 + i))
      names.set(format.format(date).toLowerCase(), i)
    }
  }
  return names
}
const monthIndexes = localizedNames('month', 12)
const weekdayIndexes = localizedNames('weekday', 7)

const dateWords = new Set([...monthIndexes.keys(), ...weekdayIndexes.keys()].map(normalizeText))

/** Returns whether a word is a month, a weekday or a year. It must be in lower case and without accents. */
export const isDateWord = (word: string) => dateWords.has(word) || /^(?:19|20)\d\d$/.test(word)

const seasons = new Set(
  'spring summer autumn winter frühling sommer herbst printemps automne hiver'.split(' ').map(normalizeText),
)

/**
 * Returns whether a word is a season. The rules can't turn a season into dates, because half of the world has its
 * summer in January.
 */
export const isSeason = (word: string) => seasons.has(word)

export const MONTH_NAMES = [...monthIndexes.keys()].join('|')
const MONTH = `(?<month>${MONTH_NAMES})`
/** The month next to a day, where it may be abbreviated: "Dec 24". */
const MONTH_OF_DAY = `\\b(?<month>${MONTH_NAMES}|jan|feb|mar|apr|aug|sept?|o[ck]t|nov|de[cz])\\b\\.?`
const YEAR = '(?:,? (?<year>\\d{4}))?'

const DAYS_AGO: [RegExp, number][] = [
  [/the day before yesterday|two days ago|vorgestern|vor zwei tagen|avant-hier|il y a deux jours|前天|两天前/i, 2],
  [/\byesterday\b|\bgestern\b|\bhier\b|昨天/i, 1],
  [/\btoday\b|\bheute\b|aujourd['’]hui|今天/i, 0],
]

const DATES = [
  new RegExp(`(?<day>\\d{1,2})(?:st|nd|rd|th|\\.|er)? (?:of )?${MONTH_OF_DAY}${YEAR}`, 'i'),
  new RegExp(`${MONTH_OF_DAY} (?<day>\\d{1,2})(?:st|nd|rd|th)?(?!\\d)${YEAR}`, 'i'),
  /(?:(?<year>\d{4})年)?(?<number>\d{1,2})月(?<day>\d{1,2})[日号]/,
  /(?<!\d)(?<day>\d{1,2})\. ?(?<number>1[0-2]|0?[1-9])\.(?: ?(?<year>\d{4}))?(?! ?\d)/,
]

export function findDay(question: string, today: DayKey): DayKey | null {
  const [written] = question.match(/\d{4}-\d\d-\d\d/) ?? []
  if (written) return written
  // "Hier" means "yesterday" in French, but "here" in German.
  const said = detectLanguage(question) === 'de' ? question.replace(/\bhier\b/gi, '') : question
  for (const [words, days] of DAYS_AGO) if (words.test(said)) return daysBefore(today, days)

  for (const pattern of DATES) {
    const { day, month, number, year } = question.match(pattern)?.groups ?? {}
    if (!day) continue
    const [, place = 0] = [...monthIndexes].find(([name]) => name.startsWith(month?.toLowerCase() ?? '')) ?? []
    const monthOfYear = number ? Number(number) : place + 1
    return mostRecentDay((y) => `${y}-${padToTwoDigits(monthOfYear)}-${padToTwoDigits(Number(day))}`, year, today)
  }

  const weekday = question.match(
    new RegExp(
      `(?:on|last|am|letzten|letzter) (${[...weekdayIndexes.keys()].join('|')})|(lundi|mardi|mercredi|jeudi|vendredi|samedi|dimanche)(?: dernier)`,
      'i',
    ),
  )
  const wanted = weekdayIndexes.get((weekday?.[1] ?? weekday?.[2] ?? '').toLowerCase())
  if (wanted === undefined) return null
  const since = ((parseDayKey(today)?.getDay() ?? 0) - wanted + 7) % 7
  return daysBefore(today, since || 7)
}

export interface Period {
  from: DayKey
  to: DayKey
}

export function findPeriod(question: string, today: DayKey): Period | null {
  const [year = 0, month = 1] = today.split('-').map(Number)
  const monthOf = (y: number, m: number): Period => {
    const first = new Date(Date.UTC(y, m - 1, 1))
    return {
      from: toUtcDay(first),
      to: toUtcDay(new Date(Date.UTC(first.getUTCFullYear(), first.getUTCMonth() + 1, 0))),
    }
  }
  if (/last month|letzten monat|mois dernier|上个月/i.test(question)) return monthOf(year, month - 1)
  if (/this month|diesen monat|ce mois|这个月/i.test(question)) return monthOf(year, month)
  if (/recently|lately|in letzter zeit|neulich|récemment|ces derniers temps|最近/i.test(question)) {
    return { from: daysBefore(today, 90), to: today }
  }
  if (/last year|letztes jahr|l['’]année dernière|去年/i.test(question))
    return { from: `${year - 1}-01-01`, to: `${year - 1}-12-31` }
  if (/this year|dieses jahr|cette année|今年/i.test(question)) return { from: `${year}-01-01`, to: today }

  // Words such as "may" and "June" count as months only after a preposition, or after a phrase such as "how was".
  const spoken = question.match(
    new RegExp(
      `(?:in|im|en|since|seit|depuis|during|of|my|(?:how|what) was|war der|mois de|summari[sz]e|recap) ${MONTH}(?!\\p{L})${YEAR}|(?<number>\\d{1,2})月`,
      'iu',
    ),
  )
  const { month: name, number, year: said } = spoken?.groups ?? {}
  if (name || number) {
    const wanted = number ? Number(number) : (monthIndexes.get(name?.toLowerCase() ?? '') ?? 0) + 1
    const day = mostRecentDay((y) => `${y}-${padToTwoDigits(wanted)}-01`, said, today)
    return monthOf(Number(day.slice(0, 4)), wanted)
  }
  const sunday = daysBefore(today, parseDayKey(today)?.getDay() || 7)
  if (/last weekend|letzte[ns] wochenende|week-?end dernier|上周末/i.test(question))
    return { from: daysBefore(sunday, 1), to: sunday }
  if (/last week|letzte woche|semaine dernière|上周/i.test(question)) return { from: daysBefore(sunday, 6), to: sunday }
  if (/this week(?!end)|diese woche|cette semaine|这周(?!末)/i.test(question))
    return { from: daysBefore(sunday, -1), to: today }
  const [, only] = question.match(/\b(?:in|im jahr|en) ((?:19|20)\d\d)\b/i) ?? []
  return only ? { from: `${only}-01-01`, to: `${only}-12-31` } : null
}

const padToTwoDigits = (value: number) => String(value).padStart(2, '0')
const toUtcDay = (date: Date) => date.toISOString().slice(0, 10)

export function daysBefore(day: DayKey, count: number): DayKey {
  const date = parseDayKey(day) ?? new Date()
  date.setDate(date.getDate() - count)
  return toDayKey(date)
}

/** Returns a day in the given year. If the year is missing, returns the last such day that isn't in the future. */
function mostRecentDay(dayOf: (year: number) => DayKey, year: string | undefined, today: DayKey): DayKey {
  if (year) return dayOf(Number(year))
  const thisYear = Number(today.slice(0, 4))
  return dayOf(thisYear) > today ? dayOf(thisYear - 1) : dayOf(thisYear)
}
