import { rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { build } from 'esbuild'

/**
 * Bundles a program into one file, and returns its path. Use this if a test starts a program often, because the bundle
 * starts much faster than the source. The file is deleted when this process exits.
 */
export async function bundleProgram(source: string): Promise<string> {
  const program = join(import.meta.dirname, '../dist/test-programs', `${basename(source, '.ts')}-${process.pid}.js`)
  process.on('exit', () => rmSync(program, { force: true }))
  await build({
    entryPoints: [source],
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
    sourcemap: 'inline',
  })
  return program
}
