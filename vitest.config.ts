import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  plugins: [vue()],
  test: {
    include: ['{src,server,sample}/**/*.test.ts'],
    environment: 'node',
    // The doctors' time zone. In UTC, tests wouldn't notice if local days and UTC days were confused.
    env: { TZ: process.env.TZ ?? 'Asia/Shanghai' },
    // Long enough for a busy machine.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 30_000 } },
    // Hides the output of passed tests, because many provoke errors that are logged.
    silent: 'passed-only',
  },
})
