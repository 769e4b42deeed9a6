import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    globalSetup: 'dev/temporary-folder.ts',
    setupFiles: 'dev/patience.ts',
    include: ['**/*.test.{ts,tsx}'],
    exclude: ['node_modules', 'dist', 'e2e'],
    // Only for what hangs: on a busy machine a local backend takes more than a minute to start.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 30_000 } },
  },
})
