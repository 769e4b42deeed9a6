import { rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { build } from 'esbuild'

/**
 * For a program that a test starts again and again: it begins in a fraction of the time that its source takes. Answers where
 * it lies until this process ends.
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
