import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  plugins: [vue()],
  test: {
    include: ['{src,server,sample}/**/*.test.ts'],
    environment: 'node',
    // Where the doctors are: in UTC every moment of a day is on that day.
    env: { TZ: process.env.TZ ?? 'Asia/Shanghai' },
    // For a busy machine.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 30_000 } },
    // Many tests provoke what is logged as a failure.
    silent: 'passed-only',
  },
})
