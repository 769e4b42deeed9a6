import { type DayKey, parseDayKey, toDayKey } from '#shared/day-key.ts'
import { languageOf } from './language.ts'
import { folded } from './text.ts'

/** Which day or time a question asks about, in the four languages that the rules know. */

const LOCALES = ['en', 'de', 'fr'] as const

const named = (part: 'month' | 'weekday', count: number) => {
  const names = new Map<string, number>()
  for (const locale of LOCALES) {
    const format = new Intl.DateTimeFormat(locale, { [part]: 'long', timeZone: 'UTC' })
    // 1 January 2023 was a Sunday.
    for (let i = 0; i < count; i++) {
      const date = part === 'month' ? new Date(Date.UTC(2023, i, 1)) : new Date(Date.UTC(2023, 0, 1 + i))
      names.set(format.format(date).toLowerCase(), i)
    }
  }
  return names
}
const months = named('month', 12)
const weekdays = named('weekday', 7)

const timeWords = new Set([...months.keys(), ...weekdays.keys()].map(folded))

/** A word as `wordsOf` gives it. */
export const isNameOfTime = (word: string) => timeWords.has(word) || /^(?:19|20)\d\d$/.test(word)

const seasons = new Set(
  'spring summer autumn winter frühling sommer herbst printemps automne hiver'.split(' ').map(folded),
)

/** When it was, the rules can't tell: half of the world has its summer in January. */
export const isSeason = (word: string) => seasons.has(word)

export const MONTH_NAMES = [...months.keys()].join('|')
const MONTH = `(?<month>${MONTH_NAMES})`
/** Beside a day, it may be short: "Dec 24". */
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

export function dayIn(question: string, today: DayKey): DayKey | null {
  const [written] = question.match(/\d{4}-\d\d-\d\d/) ?? []
  if (written) return written
  // In German, "hier" is no day.
  const said = languageOf(question) === 'de' ? question.replace(/\bhier\b/gi, '') : question
  for (const [words, days] of DAYS_AGO) if (words.test(said)) return daysBefore(today, days)

  for (const pattern of DATES) {
    const { day, month, number, year } = question.match(pattern)?.groups ?? {}
    if (!day) continue
    const [, place = 0] = [...months].find(([name]) => name.startsWith(month?.toLowerCase() ?? '')) ?? []
    const monthOfYear = number ? Number(number) : place + 1
    return latest((y) => `${y}-${two(monthOfYear)}-${two(Number(day))}`, year, today)
  }

  const weekday = question.match(
    new RegExp(
      `(?:on|last|am|letzten|letzter) (${[...weekdays.keys()].join('|')})|(lundi|mardi|mercredi|jeudi|vendredi|samedi|dimanche)(?: dernier)`,
      'i',
    ),
  )
  const wanted = weekdays.get((weekday?.[1] ?? weekday?.[2] ?? '').toLowerCase())
  if (wanted === undefined) return null
  const since = ((parseDayKey(today)?.getDay() ?? 0) - wanted + 7) % 7
  return daysBefore(today, since || 7)
}

export interface Period {
  from: DayKey
  to: DayKey
}

export function periodIn(question: string, today: DayKey): Period | null {
  const [year = 0, month = 1] = today.split('-').map(Number)
  const monthOf = (y: number, m: number): Period => {
    const first = new Date(Date.UTC(y, m - 1, 1))
    return { from: isoDay(first), to: isoDay(new Date(Date.UTC(first.getUTCFullYear(), first.getUTCMonth() + 1, 0))) }
  }
  if (/last month|letzten monat|mois dernier|上个月/i.test(question)) return monthOf(year, month - 1)
  if (/this month|diesen monat|ce mois|这个月/i.test(question)) return monthOf(year, month)
  if (/recently|lately|in letzter zeit|neulich|récemment|ces derniers temps|最近/i.test(question)) {
    return { from: daysBefore(today, 90), to: today }
  }
  if (/last year|letztes jahr|l['’]année dernière|去年/i.test(question))
    return { from: `${year - 1}-01-01`, to: `${year - 1}-12-31` }
  if (/this year|dieses jahr|cette année|今年/i.test(question)) return { from: `${year}-01-01`, to: today }

  // "May" is a month only where something says so.
  const spoken = question.match(
    new RegExp(
      `(?:in|im|en|since|seit|depuis|during|of|my|(?:how|what) was|war der|mois de|summari[sz]e|recap) ${MONTH}(?!\\p{L})${YEAR}|(?<number>\\d{1,2})月`,
      'iu',
    ),
  )
  const { month: name, number, year: said } = spoken?.groups ?? {}
  if (name || number) {
    const wanted = number ? Number(number) : (months.get(name?.toLowerCase() ?? '') ?? 0) + 1
    const day = latest((y) => `${y}-${two(wanted)}-01`, said, today)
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

const two = (value: number) => String(value).padStart(2, '0')
const isoDay = (date: Date) => date.toISOString().slice(0, 10)

export function daysBefore(day: DayKey, count: number): DayKey {
  const date = parseDayKey(day) ?? new Date()
  date.setDate(date.getDate() - count)
  return toDayKey(date)
}

/** Without a year, the last such day that has been. */
function latest(dayOf: (year: number) => DayKey, year: string | undefined, today: DayKey): DayKey {
  if (year) return dayOf(Number(year))
  const thisYear = Number(today.slice(0, 4))
  return dayOf(thisYear) > today ? dayOf(thisYear - 1) : dayOf(thisYear)
}
