import { relative, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin } from 'vite'
import { VitePWA } from 'vite-plugin-pwa'

const sourceFolder = fileURLToPath(new URL('./src', import.meta.url))

/** Removes the icon font's second source, on an external server. The first one is embedded in the style sheet. */
const localIconFontPlugin: Plugin = {
  name: 'local-icon-font',
  enforce: 'pre',
  transform(code, id) {
    if (!id.endsWith('/vant/es/icon/index.css')) return
    return code.replace(/,\s*url\(\/\/[^)]+\)\s*format\("woff"\)/g, '')
  },
}

/** Returns a filter for modules in these files or folders of `src`. */
const createSourceFilter =
  (...sourceNames: string[]) =>
  (modulePath: string) =>
    sourceNames.includes(relative(sourceFolder, modulePath).split(sep)[0]!)

export default defineConfig({
  resolve: { alias: { '@': sourceFolder } },
  plugins: [
    vue(),
    localIconFontPlugin,
    VitePWA({
      registerType: 'prompt',
      manifest: {
        name: 'Wendril',
        short_name: 'Wendril',
        lang: 'zh-Hans',
        display: 'standalone',
        background_color: '#f3f6f7',
        theme_color: '#ffffff',
        // PNG versions of icon.svg, because some phones don't install an application that has only an SVG icon.
        icons: [
          { src: 'icon-192.png', sizes: '192x192', type: 'image/png' },
          { src: 'icon-512.png', sizes: '512x512', type: 'image/png' },
          { src: 'icon-512-maskable.png', sizes: '512x512', type: 'image/png', purpose: 'maskable' },
        ],
      },
      workbox: {
        importScripts: ['/patient-update.js'],
        // As a separate file, the runtime could fail to download. The service worker would still count as installed, but
        // cache nothing.
        inlineWorkboxRuntime: true,
        globPatterns: ['**/*.{js,mjs,css,html,wasm,svg,png,woff2}'],
        // Excludes unused variants of SQLite, and a script that the browser stores with the service worker.
        globIgnores: ['**/sqlite3-{opfs-async-proxy,worker1}-*.js', 'patient-update.js'],
        maximumFileSizeToCacheInBytes: 8_000_000,
        navigateFallbackDenylist: [/^\/relay/],
      },
    }),
  ],
  // `npx vite` serves the pages, and forwards these paths to the host of `npm start`.
  server: { proxy: { '/relay': 'http://localhost:8080', '/settings.json': 'http://localhost:8080' } },
  worker: { format: 'es' },
  build: {
    target: 'es2022',
    chunkSizeWarningLimit: 2000,
    cssCodeSplit: false,
    rolldownOptions: {
      output: {
        // Builds few files, because each one costs a round trip on a weak connection. The first page is separate, so
        // that it doesn't wait for the others.
        codeSplitting: {
          groups: [
            { name: 'start', test: createSourceFilter('main.ts', 'app') },
            { name: 'pages', test: createSourceFilter('modules', 'diagnostics') },
          ],
        },
      },
    },
    license: { fileName: 'licenses/libraries.md' },
  },
})
