import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

export default defineConfig({
  root: 'window',
  base: './',
  publicDir: 'art',
  plugins: [react(), tailwindcss()],
  build: { outDir: '../dist/window', emptyOutDir: true, target: 'chrome130' },
  server: { host: '127.0.0.1', port: 5173, strictPort: true },
})
