import { relative, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin } from 'vite'
import { VitePWA } from 'vite-plugin-pwa'

const sources = fileURLToPath(new URL('./src', import.meta.url))

/** Removes the address of a foreign server, from which the browser would download the icon font. */
const localIconFont: Plugin = {
  name: 'local-icon-font',
  enforce: 'pre',
  transform(code, id) {
    if (!id.endsWith('/vant/es/icon/index.css')) return
    return code.replace(/,\s*url\(\/\/[^)]+\)\s*format\("woff"\)/g, '')
  },
}

/** Tells a module by its place in the sources, wherever the project itself stands. */
const standsIn =
  (...places: string[]) =>
  (module: string) =>
    places.includes(relative(sources, module).split(sep)[0]!)

export default defineConfig({
  resolve: { alias: { '@': sources } },
  plugins: [
    vue(),
    localIconFont,
    VitePWA({
      registerType: 'prompt',
      manifest: {
        name: 'Wendril',
        short_name: 'Wendril',
        lang: 'zh-Hans',
        display: 'standalone',
        background_color: '#f3f6f7',
        theme_color: '#ffffff',
        // Pictures of icon.svg: some phones install nothing that has a drawn icon alone.
        icons: [
          { src: 'icon-192.png', sizes: '192x192', type: 'image/png' },
          { src: 'icon-512.png', sizes: '512x512', type: 'image/png' },
          { src: 'icon-512-maskable.png', sizes: '512x512', type: 'image/png', purpose: 'maskable' },
        ],
      },
      workbox: {
        importScripts: ['/patient-update.js'],
        // A file of its own may get lost on a weak line, and a worker without it counts as installed but keeps nothing.
        inlineWorkboxRuntime: true,
        globPatterns: ['**/*.{js,mjs,css,html,wasm,svg,png,woff2}'],
        // Other ways to run SQLite, which come along with its package, and what the browser stores with the worker.
        globIgnores: ['**/sqlite3-{opfs-async-proxy,worker1}-*.js', 'patient-update.js'],
        maximumFileSizeToCacheInBytes: 8_000_000,
        navigateFallbackDenylist: [/^\/relay/],
      },
    }),
  ],
  // `npx vite` shows a change at once; what the host does stays with the host.
  server: { proxy: { '/relay': 'http://localhost:8080', '/settings.json': 'http://localhost:8080' } },
  worker: { format: 'es' },
  build: {
    target: 'es2022',
    chunkSizeWarningLimit: 2000,
    cssCodeSplit: false,
    rolldownOptions: {
      output: {
        // Each file costs a weak line a round trip, and each start a moment. The first page doesn't wait for all others.
        codeSplitting: {
          groups: [
            { name: 'start', test: standsIn('main.ts', 'app') },
            { name: 'pages', test: standsIn('modules', 'diagnostics') },
          ],
        },
      },
    },
    license: { fileName: 'licenses/libraries.md' },
  },
})
