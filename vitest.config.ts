import { defineConfig } from 'vitest/config'

const NO_STORAGE = '--no-experimental-webstorage'

// npm says "production" to whoever leaves out packages for development in their own settings, and React goes by that.
process.env.NODE_ENV = 'test'

export default defineConfig({
  test: {
    globalSetup: 'dev/temporary-folder.ts',
    setupFiles: 'dev/patience.ts',
    include: ['**/*.test.{ts,tsx}'],
    exclude: ['node_modules', 'dist', 'e2e'],
    // Newer versions of Node.js have a storage of their own, which would stand in the place of a page's.
    execArgv: process.allowedNodeEnvironmentFlags.has(NO_STORAGE) ? [NO_STORAGE] : [],
    // Only for what hangs: on a busy machine a local backend takes more than a minute to start.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 30_000 } },
  },
})
