/**
 * Converts the query string of a table request, such as `select=id&word_count=gt.5&order=updated_at.asc`, to SQL. Only
 * what Orvale sends is supported. Everything else is an error, because ignoring a filter would return or change the
 * wrong rows.
 */

import { HttpError } from './request.ts'

export const tableApiError = (status: number, code: string, message: string, details: string | null = null) =>
  new HttpError(status, { code, message, details, hint: null })

const unsupportedQueryError = (part: string) =>
  tableApiError(400, 'PGRST100', `The local backend does not know this form of request: ${part}`)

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

  /** Returns the placeholder for the value in the SQL, such as `$2`. */
  addValue(value: unknown): string {
    this.values.push(value)
    return `$${this.values.length}`
  }

  private quoteColumn(name: string): string {
    return `${this.table}.${quoteName(name)}`
  }

  selectedColumns(): string {
    const selected = this.query.get('select') ?? '*'
    if (selected === '*') return `${this.table}.*`
    const columns = selected.split(',').map((name) => {
      if (!/^\w+$/.test(name)) throw unsupportedQueryError(`select=${selected}`)
      return this.quoteColumn(name)
    })
    return columns.join(', ')
  }

  whereClause(): string {
    const conditions: string[] = []
    for (const [name, value] of this.query) {
      if (NON_FILTER_PARAMETERS.includes(name)) continue
      const isGroup = name === 'or' || name === 'and'
      conditions.push(isGroup ? this.groupToSql(name, value) : this.conditionToSql(name, value))
    }
    return conditions.length > 0 ? ` where ${conditions.join(' and ')}` : ''
  }

  orderAndLimitClause(): string {
    return this.orderClause() + this.countClause('limit') + this.countClause('offset')
  }

  private orderClause(): string {
    const order = this.query.get('order')
    if (order === null) return ''
    const terms = order.split(',').map((term) => {
      const match = /^(\w+)(?:\.(asc|desc))?$/.exec(term)
      if (!match) throw unsupportedQueryError(`order=${term}`)
      const [, name = '', direction = 'asc'] = match
      return `${this.quoteColumn(name)} ${direction}`
    })
    return ` order by ${terms.join(', ')}`
  }

  private countClause(name: 'limit' | 'offset'): string {
    const count = this.query.get(name)
    if (count === null) return ''
    if (!/^\d+$/.test(count)) throw unsupportedQueryError(`${name}=${count}`)
    return ` ${name} ${count}`
  }

  /** Converts a group of conditions, such as `(updated_at.gt.2024-05-01,and(updated_at.eq.2024-05-01,id.gt.7))`. */
  private groupToSql(operator: string, list: string): string {
    const conditions = splitList(list).map((term) => {
      const [, nestedOperator, nestedList] = /^(or|and)(\(.*\))$/s.exec(term) ?? []
      if (nestedOperator && nestedList) return this.groupToSql(nestedOperator, nestedList)
      const dot = term.indexOf('.')
      if (dot < 0) throw unsupportedQueryError(term)
      return this.conditionToSql(term.slice(0, dot), term.slice(dot + 1), true)
    })
    return `(${conditions.join(` ${operator} `)})`
  }

  /**
   * Converts one condition to SQL, such as `gt.5` for the column `word_count`. In a group of conditions, such as
   * `or=(…)`, clients put quotes around values that contain commas or brackets. Outside of a group, quotes are part of
   * the value.
   */
  private conditionToSql(name: string, filter: string, isInGroup = false): string {
    if (filter.startsWith('not.')) {
      const negatedFilter = filter.slice('not.'.length)
      return `not (${this.conditionToSql(name, negatedFilter, isInGroup)})`
    }
    const dot = filter.indexOf('.')
    const operator = filter.slice(0, dot)
    const value = filter.slice(dot + 1)
    const column = this.quoteColumn(name)

    if (operator === 'is' && /^(null|true|false)$/.test(value)) return `${column} is ${value}`
    if (operator === 'in') {
      const placeholders = splitList(value).map((item) => this.addValue(removeQuotes(item)))
      return placeholders.length > 0 ? `${column} in (${placeholders.join(', ')})` : 'false'
    }
    const sqlOperator = OPERATORS.get(operator)
    if (!sqlOperator) throw unsupportedQueryError(`${name}=${filter}`)
    const text = isInGroup ? removeQuotes(value) : value
    // In URLs, the wildcard is `*` instead of `%`.
    const comparedText = operator === 'like' ? text.replaceAll('*', '%') : text
    return `${column} ${sqlOperator} ${this.addValue(comparedText)}`
  }
}

/** Removes the quotes around a text, and the backslashes before escaped characters in it. */
function removeQuotes(text: string): string {
  const isQuoted = /^".*"$/s.test(text)
  return isQuoted ? text.slice(1, -1).replace(/\\(.)/gs, '$1') : text
}

const QUOTED_TEXT_OR_CHARACTER = /"(?:\\.|[^"\\])*"|./gsu

/** Splits a list such as `(a,"b,c",and(d,e))` at its outer commas, here into `a`, `"b,c"` and `and(d,e)`. */
function splitList(list: string): string[] {
  if (!list.startsWith('(') || !list.endsWith(')')) throw unsupportedQueryError(list)
  const content = list.slice(1, -1)
  if (content === '') return []
  const items = ['']
  let depth = 0
  for (const [token] of content.matchAll(QUOTED_TEXT_OR_CHARACTER)) {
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
