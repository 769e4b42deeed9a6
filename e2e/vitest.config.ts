import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    globalSetup: 'dev/temporary-folder.ts',
    setupFiles: 'dev/patience.ts',
    include: ['e2e/**/*.test.ts'],
    // The local services have fixed addresses.
    fileParallelism: false,
    testTimeout: 120_000,
    hookTimeout: 90_000,
    expect: { poll: { timeout: 30_000 } },
  },
})
