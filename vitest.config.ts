import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['core/**/*.test.ts', 'app/**/*.test.{ts,tsx}', 'tools/**/*.test.ts'],
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // On a busy machine the browser may lose a key press.
    retry: process.env.CI ? 2 : 0,
    expect: { poll: { timeout: 10_000 } },
  },
})
