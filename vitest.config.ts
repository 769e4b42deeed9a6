import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    globalSetup: 'dev/temporary-folder.ts',
    setupFiles: 'dev/patience.ts',
    include: ['**/*.test.{ts,tsx}'],
    exclude: ['node_modules', 'dist', 'e2e'],
    testTimeout: 90_000,
    hookTimeout: 90_000,
    expect: { poll: { timeout: 30_000 } },
  },
})
