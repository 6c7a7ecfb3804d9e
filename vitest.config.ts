import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  test: {
    include: ['{src,server,sample}/**/*.test.ts'],
    environment: 'node',
    // For a busy machine.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // Many tests provoke what is logged as a failure.
    silent: 'passed-only',
  },
})
