import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'

/** The script knows whether it is day or night in the window. Painted before it, a dark page would begin with a flash. */
const paintAfterScript: Plugin = {
  name: 'paint-after-script',
  transformIndexHtml: {
    order: 'post',
    handler: (html) => html.replaceAll('<script type="module"', '<script type="module" blocking="render"'),
  },
}

export default defineConfig({
  root: 'window',
  base: './',
  publicDir: 'art',
  plugins: [react(), tailwindcss(), paintAfterScript],
  build: { outDir: '../dist/window', emptyOutDir: true, target: 'chrome130', chunkSizeWarningLimit: 1500 },
  // The page stands under a private https origin, but hears of changes from here.
  server: {
    host: '127.0.0.1',
    port: 5173,
    strictPort: true,
    hmr: { protocol: 'ws', host: '127.0.0.1', clientPort: 5173 },
  },
})
