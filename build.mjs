import { build } from 'esbuild'
import { build as buildWindow } from 'vite'
import { buildIcons } from './window/icons.mjs'

// Everything that Node.js runs is bundled, which halves each start; packages stay outside, for the sake of the native ones.
const programs = [
  'main/index.ts',
  'shell/spelling-program.ts',
  'workers/analysis/index.ts',
  'workers/attachments/index.ts',
  'workers/sync/index.ts',
  'dev/services.ts',
]

await Promise.all([
  build({
    entryPoints: programs,
    outdir: 'dist/node',
    outbase: '.',
    bundle: true,
    splitting: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    sourcemap: true,
    logLevel: 'warning',
  }),
  buildPageScript('shell/page/prelude.ts'),
  buildPageScript('bridge/index.ts', { globalName: 'orvaleBridge' }),
  buildWindow({ logLevel: 'warn' }),
  buildIcons('dist/icons'),
])

/** What runs in a page before the page's own scripts. The desktop layer hands it over as text. */
function buildPageScript(entry, options) {
  return build({
    entryPoints: [entry],
    outdir: 'dist/page',
    outbase: '.',
    bundle: true,
    format: 'iife',
    target: 'chrome130',
    minify: true,
    logLevel: 'warning',
    ...options,
  })
}
