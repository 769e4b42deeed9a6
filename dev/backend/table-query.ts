import { HttpError } from './request.ts'

/**
 * Converts the query string of a table request, such as `select=id&word_count=gt.5&order=updated_at.asc`, to SQL. Only
 * what Orvale sends is supported. Everything else is an error, because ignoring a filter would return or change the
 * wrong rows.
 */

export const tableError = (status: number, code: string, message: string, details: string | null = null) =>
  new HttpError(status, { code, message, details, hint: null })

const unsupportedQueryError = (what: string) =>
  tableError(400, 'PGRST100', `The local backend does not know this form of request: ${what}`)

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
const NON_FILTER_PARAMETERS = ['select', 'order', 'limit', 'offset', 'on_conflict', 'columns']

export class TableQuery {
  /** The values for the placeholders in the SQL. */
  readonly values: unknown[] = []
  private readonly table: string

  constructor(
    tableName: string,
    private readonly query: URLSearchParams,
  ) {
    this.table = quoteName(tableName)
  }

  /** Adds a value, and returns its placeholder for the SQL, such as `$2`. */
  addValue(value: unknown): string {
    this.values.push(value)
    return `$${this.values.length}`
  }

  private quoteColumn(name: string): string {
    return `${this.table}.${quoteName(name)}`
  }

  /** Returns the columns that the client has asked for. */
  selectedColumns(): string {
    const selected = this.query.get('select') ?? '*'
    if (selected === '*') return `${this.table}.*`
    return selected
      .split(',')
      .map((name) => {
        if (!/^\w+$/.test(name)) throw unsupportedQueryError(`select=${selected}`)
        return this.quoteColumn(name)
      })
      .join(', ')
  }

  whereClause(): string {
    const conditions: string[] = []
    for (const [name, value] of this.query) {
      if (NON_FILTER_PARAMETERS.includes(name)) continue
      conditions.push(name === 'or' || name === 'and' ? this.groupToSql(name, value) : this.conditionToSql(name, value))
    }
    return conditions.length > 0 ? ` where ${conditions.join(' and ')}` : ''
  }

  orderAndLimitClause(): string {
    const order = this.query
      .get('order')
      ?.split(',')
      .map((term) => {
        const match = /^(\w+)(?:\.(asc|desc))?$/.exec(term)
        if (!match) throw unsupportedQueryError(`order=${term}`)
        const [, name = '', direction = 'asc'] = match
        return `${this.quoteColumn(name)} ${direction}`
      })
    const count = (name: string) => {
      const value = this.query.get(name)
      if (value === null) return ''
      if (!/^\d+$/.test(value)) throw unsupportedQueryError(`${name}=${value}`)
      return ` ${name} ${value}`
    }
    return `${order ? ` order by ${order.join(', ')}` : ''}${count('limit')}${count('offset')}`
  }

  /** Converts a group of conditions, such as `(updated_at.gt.2024-05-01,and(updated_at.eq.2024-05-01,id.gt.7))`. */
  private groupToSql(joined: string, list: string): string {
    const terms = splitList(list).map((term) => {
      const nested = /^(or|and)(\(.*\))$/s.exec(term)
      if (nested?.[1] && nested[2]) return this.groupToSql(nested[1], nested[2])
      const dot = term.indexOf('.')
      if (dot < 0) throw unsupportedQueryError(term)
      return this.conditionToSql(term.slice(0, dot), term.slice(dot + 1), true)
    })
    return `(${terms.join(` ${joined} `)})`
  }

  /**
   * Converts one condition, such as `gt.5` for the column `word_count`. In a group, clients put quotes around values
   * that contain commas or brackets. Outside of a group, quotes are part of the value.
   */
  private conditionToSql(name: string, filter: string, grouped = false): string {
    if (filter.startsWith('not.')) return `not (${this.conditionToSql(name, filter.slice(4), grouped)})`
    const dot = filter.indexOf('.')
    const operator = filter.slice(0, dot)
    const value = filter.slice(dot + 1)
    const column = this.quoteColumn(name)

    if (operator === 'is' && /^(null|true|false)$/.test(value)) return `${column} is ${value}`
    if (operator === 'in') {
      const places = splitList(value).map((item) => this.addValue(unquote(item)))
      return places.length > 0 ? `${column} in (${places.join(', ')})` : 'false'
    }
    const sql = OPERATORS.get(operator)
    if (!sql) throw unsupportedQueryError(`${name}=${filter}`)
    const text = grouped ? unquote(value) : value
    // In URLs, the wildcard is `*` instead of `%`.
    return `${column} ${sql} ${this.addValue(operator === 'like' ? text.replaceAll('*', '%') : text)}`
  }
}

const unquote = (text: string) => (/^".*"$/s.test(text) ? text.slice(1, -1).replace(/\\(.)/gs, '$1') : text)

/** Splits a list such as `(a,"b,c",and(d,e))` at its outer commas, here into `a`, `"b,c"` and `and(d,e)`. */
function splitList(list: string): string[] {
  if (!list.startsWith('(') || !list.endsWith(')')) throw unsupportedQueryError(list)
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
