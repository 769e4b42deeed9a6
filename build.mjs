import { build } from 'esbuild'
import { build as buildWindow } from 'vite'
import { buildIcons } from './window/icons.mjs'

// Our own code for Node.js is bundled, which halves the time of each start. Most packages are loaded from
// `node_modules` when they are needed. These are bundled, too, because they consist of hundreds of files and are needed
// at each start or for each analysed day.
const BUNDLED_PACKAGES = /^(zod|@supabase\/.*|mdast-util-.*|micromark-.*|@scure\/bip39)(\/|$)/
const loadOtherPackagesAtRuntime = {
  name: 'other-packages-stay-outside',
  setup({ onResolve }) {
    onResolve({ filter: /^[^./#]/ }, ({ path, importer, kind }) => {
      const isWanted = kind === 'entry-point' || BUNDLED_PACKAGES.test(path) || importer.includes('node_modules')
      // `ws` loads modules of Node.js in a way that doesn't work in a bundle.
      const isBundled = isWanted && path !== 'ws'
      return isBundled ? undefined : { path, external: true }
    })
  },
}

const programs = [
  'main/index.ts',
  'main/program.ts', // must be in the same folder as index.js, because it finds other files by their relative paths
  'shell/spelling-worker.ts',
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
    mainFields: ['module', 'main'],
    plugins: [loadOtherPackagesAtRuntime],
    sourcemap: true,
    logLevel: 'warning',
  }),
  buildPageScript('shell/page/prelude.ts'),
  buildPageScript('bridge/index.ts', { globalName: 'orvaleBridge' }),
  buildWindow({ logLevel: 'warn' }),
  buildIcons('dist/icons'),
])

/**
 * Builds a script that runs in a page before the page's own scripts. The main process sends its text to the browser.
 */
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
