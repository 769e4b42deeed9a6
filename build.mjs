import { build } from 'esbuild'
import { build as buildWindow } from 'vite'

// Everything that Node.js runs is bundled, which halves each start; packages stay outside, for the sake of the native ones.
const programs = ['main/index.ts', 'workers/attachments/index.ts', 'dev/services.ts']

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
  buildWindow({ logLevel: 'warn' }),
])
