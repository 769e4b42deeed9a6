import { Refusal } from './exchange.ts'

/**
 * The query part of a table's address, such as `select=id&word_count=gt.5&order=updated_at.asc`, turned into SQL. It knows
 * the forms that the program sends and refuses every other, so that no filter is ever silently left out.
 */

export const tableRefusal = (status: number, code: string, message: string, details: string | null = null) =>
  new Refusal(status, { code, message, details, hint: null })

const unknownForm = (what: string) =>
  tableRefusal(400, 'PGRST100', `The local backend does not know this form of request: ${what}`)

export const quoteName = (name: string) => `"${name.replaceAll('"', '""')}"`

const OPERATORS = new Map([
  ['eq', '='],
  ['neq', '<>'],
  ['gt', '>'],
  ['gte', '>='],
  ['lt', '<'],
  ['lte', '<='],
  ['like', 'like'],
])
const NOT_FILTERS = ['select', 'order', 'limit', 'offset', 'on_conflict', 'columns']

export class TableQuery {
  /** What stands in the places that the SQL leaves open. */
  readonly values: unknown[] = []
  private readonly table: string

  constructor(
    tableName: string,
    private readonly query: URLSearchParams,
  ) {
    this.table = quoteName(tableName)
  }

  /** Keeps a value and answers its place in the SQL. */
  place(value: unknown): string {
    this.values.push(value)
    return `$${this.values.length}`
  }

  private column(name: string): string {
    return `${this.table}.${quoteName(name)}`
  }

  /** The columns to answer with. */
  selection(): string {
    const selected = this.query.get('select') ?? '*'
    if (selected === '*') return `${this.table}.*`
    return selected
      .split(',')
      .map((name) => {
        if (!/^\w+$/.test(name)) throw unknownForm(`select=${selected}`)
        return this.column(name)
      })
      .join(', ')
  }

  where(): string {
    const conditions: string[] = []
    for (const [name, value] of this.query) {
      if (NOT_FILTERS.includes(name)) continue
      conditions.push(name === 'or' || name === 'and' ? this.group(name, value) : this.condition(name, value))
    }
    return conditions.length > 0 ? ` where ${conditions.join(' and ')}` : ''
  }

  orderAndRange(): string {
    const order = this.query
      .get('order')
      ?.split(',')
      .map((term) => {
        const match = /^(\w+)(?:\.(asc|desc))?$/.exec(term)
        if (!match) throw unknownForm(`order=${term}`)
        const [, name = '', direction = 'asc'] = match
        return `${this.column(name)} ${direction}`
      })
    const count = (name: string) => {
      const value = this.query.get(name)
      if (value === null) return ''
      if (!/^\d+$/.test(value)) throw unknownForm(`${name}=${value}`)
      return ` ${name} ${value}`
    }
    return `${order ? ` order by ${order.join(', ')}` : ''}${count('limit')}${count('offset')}`
  }

  /** `(updated_at.gt.2024-05-01,and(updated_at.eq.2024-05-01,id.gt.7))` */
  private group(joined: string, list: string): string {
    const terms = splitList(list).map((term) => {
      const nested = /^(or|and)(\(.*\))$/s.exec(term)
      if (nested?.[1] && nested[2]) return this.group(nested[1], nested[2])
      const dot = term.indexOf('.')
      if (dot < 0) throw unknownForm(term)
      return this.condition(term.slice(0, dot), term.slice(dot + 1), true)
    })
    return `(${terms.join(` ${joined} `)})`
  }

  /** Inside a group a value with a comma or a bracket stands in quotes; alone, quotes belong to the value. */
  private condition(name: string, filter: string, grouped = false): string {
    if (filter.startsWith('not.')) return `not (${this.condition(name, filter.slice(4), grouped)})`
    const dot = filter.indexOf('.')
    const operator = filter.slice(0, dot)
    const value = filter.slice(dot + 1)
    const column = this.column(name)

    if (operator === 'is' && /^(null|true|false)$/.test(value)) return `${column} is ${value}`
    if (operator === 'in') {
      const places = splitList(value).map((item) => this.place(unquote(item)))
      return places.length > 0 ? `${column} in (${places.join(', ')})` : 'false'
    }
    const sql = OPERATORS.get(operator)
    if (!sql) throw unknownForm(`${name}=${filter}`)
    const text = grouped ? unquote(value) : value
    // In an address, a star stands for "%".
    return `${column} ${sql} ${this.place(operator === 'like' ? text.replaceAll('*', '%') : text)}`
  }
}

const unquote = (text: string) => (/^".*"$/s.test(text) ? text.slice(1, -1).replace(/\\(.)/gs, '$1') : text)

/** Splits `(a,"b,c",and(d,e))` at its outer commas. */
function splitList(list: string): string[] {
  if (!list.startsWith('(') || !list.endsWith(')')) throw unknownForm(list)
  const inner = list.slice(1, -1)
  if (inner === '') return []
  const items = ['']
  let depth = 0
  for (const [token] of inner.matchAll(/"(?:\\.|[^"\\])*"|./gsu)) {
    if (token === ',' && depth === 0) {
      items.push('')
      continue
    }
    if (token === '(') depth++
    if (token === ')') depth--
    items[items.length - 1] += token
  }
  return items
}
