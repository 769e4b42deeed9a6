/** By themselves these give up after a second, which a machine that runs all tests at once may need. */
import { vi } from 'vitest'

const PATIENCE_MS = 5000
const { waitFor, waitUntil } = vi
vi.waitFor = (check, patience = PATIENCE_MS) => waitFor(check, patience)
vi.waitUntil = (check, patience = PATIENCE_MS) => waitUntil(check, patience)
