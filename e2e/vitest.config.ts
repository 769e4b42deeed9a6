import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    globalSetup: 'dev/temporary-folder.ts',
    setupFiles: 'dev/wait-timeouts.ts',
    include: ['e2e/**/*.test.ts'],
    // Run one file at a time, because the local services have fixed ports.
    fileParallelism: false,
    testTimeout: 120_000,
    hookTimeout: 90_000,
    expect: { poll: { timeout: 30_000 } },
  },
})
