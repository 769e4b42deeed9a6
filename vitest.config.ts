import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    globalSetup: 'dev/temporary-folder.ts',
    setupFiles: 'dev/patience.ts',
    include: ['**/*.test.{ts,tsx}'],
    exclude: ['node_modules', 'dist', 'e2e'],
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // Whoever polls waits for a real browser, on a machine that runs other tests too.
    expect: { poll: { timeout: 5000 } },
  },
})
