/**
 * Starts the main process, which opens the journal, holds its keys, and connects to the backend and the AI service. The
 * memory limits come first, because they must be set before the rest of the program is loaded.
 */

import './memory-limits.ts'

await import('./program.ts')
