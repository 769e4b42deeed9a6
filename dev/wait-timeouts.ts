/**
 * Sets the timeout of `vi.waitFor` and `vi.waitUntil` to 30 seconds. Vitest's own timeout of one second is too short
 * for a busy machine. The timeout of `expect.poll` is set in Vitest's configuration.
 */

import { vi } from 'vitest'

const { waitFor, waitUntil } = vi

const withLongTimeout = <Options extends object>(options: number | Options | undefined) =>
  typeof options === 'number' ? options : { timeout: 30_000, ...options }

vi.waitFor = (check, options) => waitFor(check, withLongTimeout(options))
vi.waitUntil = (check, options) => waitUntil(check, withLongTimeout(options))
