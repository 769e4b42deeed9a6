import { defineConfig } from 'vitest/config'

const NO_STORAGE = '--no-experimental-webstorage'

// npm sets this to "production" if the user's own settings exclude development packages. React would then leave out
// functions that the tests need.
process.env.NODE_ENV = 'test'

export default defineConfig({
  test: {
    globalSetup: 'dev/temporary-folder.ts',
    setupFiles: 'dev/wait-timeouts.ts',
    include: ['**/*.test.{ts,tsx}'],
    exclude: ['node_modules', 'dist', 'e2e'],
    // Newer versions of Node.js have their own `localStorage`, which would replace the one of the simulated page.
    execArgv: process.allowedNodeEnvironmentFlags.has(NO_STORAGE) ? [NO_STORAGE] : [],
    // These timeouts only end tests that hang. On a busy machine, the local backend takes more than a minute to start.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 30_000 } },
  },
})
