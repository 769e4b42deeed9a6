import { build } from 'esbuild'
import { build as buildWindow } from 'vite'
import { buildIcons } from './window/icons.mjs'

/**
 * Packages that are bundled with our own code for Node.js, which halves the time of each start. They consist of
 * hundreds of files, and are needed at each start or for each analysed day.
 */
const BUNDLED_PACKAGES = /^(zod|@supabase\/.*|mdast-util-.*|micromark-.*|@scure\/bip39)(\/|$)/

/** Leaves all other packages in `node_modules`, from where they are loaded when they are needed. */
const loadOtherPackagesAtRuntime = {
  name: 'load-other-packages-at-runtime',
  setup({ onResolve }) {
    // The filter finds the names of packages, but neither relative paths nor our own paths that begin with "#".
    onResolve({ filter: /^[^./#]/ }, ({ path, importer, kind }) => {
      const isOwnProgram = kind === 'entry-point'
      const isUsedByBundledPackage = importer.includes('node_modules')
      // `ws` loads modules of Node.js in a way that doesn't work in a bundle.
      const canBeBundled = path !== 'ws'
      const isBundled = canBeBundled && (isOwnProgram || isUsedByBundledPackage || BUNDLED_PACKAGES.test(path))
      return isBundled ? undefined : { path, external: true }
    })
  },
}

const programs = [
  'main/index.ts',
  'main/program.ts', // needs a file of its own beside index.js, because it finds other files from there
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

/** Builds a script that runs in a page before the page's own scripts. `shell/` sends its text to the browser. */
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
