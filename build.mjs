import { build } from 'esbuild'
import { build as buildWindow } from 'vite'
import { buildIcons } from './window/icons.mjs'

// Everything that Node.js runs is bundled, which halves each start. Of the packages, only those with hundreds of files that every
// start or every analysed day reads come along: the native ones can't, and the rest is loaded when it is needed.
const bundled = /^(zod|@supabase\/.*|mdast-util-.*|micromark-.*|@scure\/bip39)(\/|$)/
const otherPackagesStayOutside = {
  name: 'other-packages-stay-outside',
  setup({ onResolve }) {
    onResolve({ filter: /^[^./#]/ }, ({ path, importer, kind }) => {
      const isWanted = kind === 'entry-point' || bundled.test(path) || importer.includes('node_modules')
      const comesAlong = isWanted && path !== 'ws' // which loads modules of Node.js in a way that no bundle can
      return comesAlong ? undefined : { path, external: true }
    })
  },
}

const programs = [
  'main/index.ts',
  'main/program.ts', // beside the one that loads it, since it finds everything else from there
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
    plugins: [otherPackagesStayOutside],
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
