import { defineConfig } from 'vitest/config'
// The tests of the real program see the pages as they are built.
import './tools/prepare.ts'

const PROGRAM = ['app/test/**/*.test.ts', 'app/src/desktop/**/*.test.ts']

export default defineConfig({
  test: {
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 10_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'parts',
          include: ['core/**/*.test.ts', 'app/**/*.test.{ts,tsx}', 'tools/**/*.test.ts'],
          exclude: PROGRAM,
          // Each file loading all modules anew takes longer than its tests.
          isolate: false,
        },
      },
      { extends: true, test: { name: 'program', include: PROGRAM } },
    ],
  },
})
