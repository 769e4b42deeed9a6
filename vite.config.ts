import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'

/**
 * Makes the browser run the page's script before it shows anything. The script sets the dark or light theme, so a dark
 * page would otherwise begin with a white flash.
 */
const runScriptBeforePainting: Plugin = {
  name: 'run-script-before-painting',
  transformIndexHtml: {
    order: 'post',
    handler: (html) => html.replaceAll('<script type="module"', '<script type="module" blocking="render"'),
  },
}

export default defineConfig({
  root: 'window',
  base: './',
  publicDir: 'art',
  plugins: [react(), tailwindcss(), runScriptBeforePainting],
  build: { outDir: '../dist/window', emptyOutDir: true, target: 'chrome130', chunkSizeWarningLimit: 1500 },
  // The page's own URL isn't the one of this server, so it needs the server's address to be notified of changes.
  server: {
    host: '127.0.0.1',
    port: 5173,
    strictPort: true,
    hmr: { protocol: 'ws', host: '127.0.0.1', clientPort: 5173 },
  },
})
