import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['core/**/*.test.ts', 'app/**/*.test.{ts,tsx}', 'tools/**/*.test.ts'],
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // The windows of the real program depend on the machine's timing, where nobody is there to run the tests again.
    retry: process.env.CI ? 2 : 0,
    expect: { poll: { timeout: 10_000 } },
  },
})
