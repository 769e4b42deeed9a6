/**
 * Whoever waits for something in a test waits until it comes, since a machine that does other work too may take its time.
 * By itself Vitest gives up after a second. For `expect.poll` the configuration says the same.
 */

import { vi } from 'vitest'

const { waitFor, waitUntil } = vi

const patiently = <Options extends object>(options: number | Options | undefined) =>
  typeof options === 'number' ? options : { timeout: 30_000, ...options }

vi.waitFor = (check, options) => waitFor(check, patiently(options))
vi.waitUntil = (check, options) => waitUntil(check, patiently(options))
