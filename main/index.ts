/** The main process. It owns the journal, its keys and everything that leaves this machine. */

import './memory-limits.ts'

await import('./program.ts')
