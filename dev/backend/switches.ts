/** What a test, or a curious developer, can turn on while the backend runs. */
export interface Switches {
  /** Delay, error and cut apply to paths that begin with this. */
  path: string
  /** Waits this long before each answer. */
  delayMs: number
  /** Answers with this HTTP status. */
  failWith: number | null
  /** Cuts each connection without an answer. */
  unreachable: boolean
  /** How long an access token lives. */
  tokenSeconds: number
  /** How far the server's clock is ahead of this machine's. */
  clockOffsetSeconds: number
}

export const SWITCHES_OFF: Readonly<Switches> = {
  path: '/',
  delayMs: 0,
  failWith: null,
  unreachable: false,
  tokenSeconds: 3600,
  clockOffsetSeconds: 0,
}

/** Takes over the given switches; a misspelt one must not pass for a test that turned it on. */
export function setSwitches(switches: Switches, changes: Record<string, unknown>) {
  for (const [name, value] of Object.entries(changes)) {
    if (!(name in SWITCHES_OFF)) throw new Error(`There is no switch "${name}".`)
    const expected = name === 'failWith' ? 'number' : typeof SWITCHES_OFF[name as keyof Switches]
    const fits = typeof value === expected || (name === 'failWith' && value === null)
    if (!fits) throw new Error(`The switch "${name}" does not take ${JSON.stringify(value)}.`)
  }
  Object.assign(switches, changes)
}
