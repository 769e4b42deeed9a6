import { type DayKey, parseDayKey, toDayKey } from '#shared/day-key.ts'
import { detectLanguage } from './language.ts'
import { normalizeText } from './text.ts'

/** Finds the day or the period that a question is about, in English, German, French and Chinese. */

// 1 January 2023 was a Sunday, so the weekdays begin with Sunday.
const monthIndexes = createNameIndexes('month', (index) => Date.UTC(2023, index, 1), 12)
const weekdayIndexes = createNameIndexes('weekday', (index) => Date.UTC(2023, 0, 1 + index), 7)

/** Returns the names of all months or weekdays in three languages, each with its index from 0. */
function createNameIndexes(part: 'month' | 'weekday', dateOf: (index: number) => number, count: number) {
  const indexes = new Map<string, number>()
  for (const language of ['en', 'de', 'fr']) {
    const format = new Intl.DateTimeFormat(language, { [part]: 'long', timeZone: 'UTC' })
    for (let index = 0; index < count; index++) indexes.set(format.format(dateOf(index)).toLowerCase(), index)
  }
  return indexes
}

const dateWords = new Set([...monthIndexes.keys(), ...weekdayIndexes.keys()].map(normalizeText))

/** Returns whether a word is a month, a weekday or a year. It must be in lower case and without accents. */
export const isDateWord = (word: string) => dateWords.has(word) || /^(?:19|20)\d\d$/.test(word)

const seasons = new Set(
  'spring summer autumn winter frühling sommer herbst printemps automne hiver'.split(' ').map(normalizeText),
)

/**
 * Returns whether a word is a season. Seasons aren't turned into dates, because half of the world has its summer in
 * January.
 */
export const isSeason = (word: string) => seasons.has(word)

export const MONTH_NAMES = [...monthIndexes.keys()].join('|')
const SHORT_MONTH_NAMES = 'jan|feb|mar|apr|aug|sept?|o[ck]t|nov|de[cz]'
const MONTH = `\\b(?<month>${MONTH_NAMES}|${SHORT_MONTH_NAMES})\\b\\.?`
const OPTIONAL_YEAR = '(?:,? (?<year>\\d{4}))?'

/** Match "24 December", "December 24", "12月24日" and "24.12.", each with or without a year. */
const DATES = [
  new RegExp(`(?<day>\\d{1,2})(?:st|nd|rd|th|\\.|er)? (?:of )?${MONTH}${OPTIONAL_YEAR}`, 'i'),
  new RegExp(`${MONTH} (?<day>\\d{1,2})(?:st|nd|rd|th)?(?!\\d)${OPTIONAL_YEAR}`, 'i'),
  /(?:(?<year>\d{4})年)?(?<monthNumber>\d{1,2})月(?<day>\d{1,2})[日号]/,
  /(?<!\d)(?<day>\d{1,2})\. ?(?<monthNumber>1[0-2]|0?[1-9])\.(?: ?(?<year>\d{4}))?(?! ?\d)/,
]

export function findDay(question: string, today: DayKey): DayKey | null {
  const [dayKey] = question.match(/\d{4}-\d\d-\d\d/) ?? []
  return (
    dayKey ?? findRelativeDay(question, today) ?? findDate(question, today) ?? findDateOfPastWeekday(question, today)
  )
}

const DAYS_AGO: [RegExp, number][] = [
  [/the day before yesterday|two days ago|vorgestern|vor zwei tagen|avant-hier|il y a deux jours|前天|两天前/i, 2],
  [/\byesterday\b|\bgestern\b|\bhier\b|昨天/i, 1],
  [/\btoday\b|\bheute\b|aujourd['’]hui|今天/i, 0],
]

function findRelativeDay(question: string, today: DayKey): DayKey | null {
  const text = removeGermanHier(question)
  const [, daysAgo] = DAYS_AGO.find(([pattern]) => pattern.test(text)) ?? []
  return daysAgo === undefined ? null : daysBefore(today, daysAgo)
}

/** Removes "hier" from a German question, where it means "here". In a French one, it means "yesterday" and is kept. */
const removeGermanHier = (question: string) =>
  detectLanguage(question) === 'de' ? question.replace(/\bhier\b/gi, '') : question

function findDate(question: string, today: DayKey): DayKey | null {
  for (const pattern of DATES) {
    const { day, month = '', monthNumber, year } = question.match(pattern)?.groups ?? {}
    if (!day) continue
    const monthOfYear = monthNumber ? Number(monthNumber) : parseMonthName(month)
    const monthAndDay = `${padToTwoDigits(monthOfYear)}-${padToTwoDigits(Number(day))}`
    return `${resolveYear(monthAndDay, year, today)}-${monthAndDay}`
  }
  return null
}

/** Returns the number of a month from its name, which may be abbreviated. */
function parseMonthName(name: string): number {
  const abbreviation = name.toLowerCase()
  for (const [month, index] of monthIndexes) {
    if (month.startsWith(abbreviation)) return index + 1
  }
  return 1 // never needed, because the patterns match only known names
}

/** Matches "on Monday", "last Monday" and "lundi dernier". */
const WEEKDAY = new RegExp(
  `(?:on|last|am|letzten|letzter) (${[...weekdayIndexes.keys()].join('|')})|(lundi|mardi|mercredi|jeudi|vendredi|samedi|dimanche)(?: dernier)`,
  'i',
)

function findDateOfPastWeekday(question: string, today: DayKey): DayKey | null {
  const [, weekday, frenchWeekday] = question.match(WEEKDAY) ?? []
  const index = weekdayIndexes.get((weekday ?? frenchWeekday ?? '').toLowerCase())
  if (index === undefined) return null
  const daysSince = (weekdayOf(today) - index + 7) % 7
  return daysBefore(today, daysSince || 7)
}

export interface Period {
  from: DayKey
  to: DayKey
}

export const findPeriod = (question: string, today: DayKey): Period | null =>
  findRelativePeriod(question, today) ?? findMonth(question, today) ?? findWeek(question, today) ?? findYear(question)

function findRelativePeriod(question: string, today: DayKey): Period | null {
  const [year = 0, month = 1] = today.split('-').map(Number)
  if (/last month|letzten monat|mois dernier|上个月/i.test(question)) return wholeMonth(year, month - 1)
  if (/this month|diesen monat|ce mois|这个月/i.test(question)) return wholeMonth(year, month)
  if (/recently|lately|in letzter zeit|neulich|récemment|ces derniers temps|最近/i.test(question)) {
    return { from: daysBefore(today, 90), to: today }
  }
  if (/last year|letztes jahr|l['’]année dernière|去年/i.test(question)) return wholeYear(year - 1)
  if (/this year|dieses jahr|cette année|今年/i.test(question)) return { from: `${year}-01-01`, to: today }
  return null
}

const BEFORE_MONTH = 'in|im|en|since|seit|depuis|during|of|my|(?:how|what) was|war der|mois de|summari[sz]e|recap'
/**
 * Matches a month without a day. Words such as "may" and "June" count as months only after a preposition, or after a
 * phrase such as "how was".
 */
const MONTH_WITHOUT_DAY = new RegExp(
  `(?:${BEFORE_MONTH}) (?<month>${MONTH_NAMES})(?!\\p{L})${OPTIONAL_YEAR}|(?<monthNumber>\\d{1,2})月`,
  'iu',
)

function findMonth(question: string, today: DayKey): Period | null {
  const { month = '', monthNumber, year } = question.match(MONTH_WITHOUT_DAY)?.groups ?? {}
  if (!month && !monthNumber) return null
  const monthOfYear = monthNumber ? Number(monthNumber) : parseMonthName(month)
  const firstDay = `${padToTwoDigits(monthOfYear)}-01`
  return wholeMonth(resolveYear(firstDay, year, today), monthOfYear)
}

function findWeek(question: string, today: DayKey): Period | null {
  const lastSunday = daysBefore(today, weekdayOf(today) || 7)
  if (/last weekend|letzte[ns] wochenende|week-?end dernier|上周末/i.test(question)) {
    return { from: daysBefore(lastSunday, 1), to: lastSunday }
  }
  if (/this weekend|ce week-?end/i.test(question)) {
    // From Monday to Friday, this means the weekend that has just passed.
    const lastSaturday = daysBefore(today, (weekdayOf(today) + 1) % 7)
    return { from: lastSaturday, to: daysBefore(lastSaturday, -1) }
  }
  if (/last week|letzte woche|semaine dernière|上周/i.test(question)) {
    return { from: daysBefore(lastSunday, 6), to: lastSunday }
  }
  if (/this week|diese woche|cette semaine|这周(?!末)/i.test(question)) {
    return { from: daysBefore(lastSunday, -1), to: today }
  }
  return null
}

function findYear(question: string): Period | null {
  const [, year] = question.match(/\b(?:in|im jahr|en) ((?:19|20)\d\d)\b/i) ?? []
  return year ? wholeYear(year) : null
}

const wholeYear = (year: number | string): Period => ({ from: `${year}-01-01`, to: `${year}-12-31` })

/** Returns the first and the last day of a month. Month 0 is December of the year before. */
function wholeMonth(year: number, month: number): Period {
  const firstDay = new Date(Date.UTC(year, month - 1, 1))
  const lastDay = new Date(Date.UTC(firstDay.getUTCFullYear(), firstDay.getUTCMonth() + 1, 0))
  return { from: toUtcDay(firstDay), to: toUtcDay(lastDay) }
}

const padToTwoDigits = (value: number) => String(value).padStart(2, '0')
const toUtcDay = (date: Date) => date.toISOString().slice(0, 10)
/** Returns 0 for a Sunday. */
const weekdayOf = (day: DayKey) => parseDayKey(day)?.getDay() ?? 0

export function daysBefore(day: DayKey, count: number): DayKey {
  const date = parseDayKey(day) ?? new Date()
  date.setDate(date.getDate() - count)
  return toDayKey(date)
}

/** Returns `year`. If it is missing, returns the year in which a day such as "12-24" last occurred. */
function resolveYear(monthAndDay: string, year: string | undefined, today: DayKey): number {
  if (year) return Number(year)
  const thisYear = Number(today.slice(0, 4))
  const isInFuture = `${thisYear}-${monthAndDay}` > today
  return isInFuture ? thisYear - 1 : thisYear
}
