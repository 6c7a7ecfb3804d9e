import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin } from 'vite'
import { VitePWA } from 'vite-plugin-pwa'

/** The controls' icon font stands in their style sheet; the copy on a foreign server is never asked for. */
const ownIconFont: Plugin = {
  name: 'own-icon-font',
  enforce: 'pre',
  transform(code, id) {
    if (id.includes('/vant/') && id.endsWith('.css'))
      return code.replace(/,\s*url\(\/\/[^)]+\)\s*format\("woff"\)/g, '')
  },
}

export default defineConfig({
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  plugins: [
    vue(),
    ownIconFont,
    VitePWA({
      registerType: 'prompt',
      manifest: {
        name: 'Wendril',
        short_name: 'Wendril',
        lang: 'zh-Hans',
        display: 'standalone',
        background_color: '#f3f6f7',
        theme_color: '#ffffff',
        icons: [{ src: 'icon.svg', sizes: 'any', type: 'image/svg+xml' }],
      },
      workbox: {
        globPatterns: ['**/*.{js,mjs,css,html,wasm,svg,png,woff2}'],
        // Other ways to run SQLite, which come along with its package.
        globIgnores: ['**/sqlite3-{opfs-async-proxy,worker1}-*.js'],
        maximumFileSizeToCacheInBytes: 8_000_000,
        navigateFallbackDenylist: [/^\/relay/],
      },
    }),
  ],
  worker: { format: 'es' },
  build: {
    target: 'es2022',
    chunkSizeWarningLimit: 2000,
    rolldownOptions: { checks: { pluginTimings: false } },
  },
})
