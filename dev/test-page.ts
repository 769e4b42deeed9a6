import { afterAll } from 'vitest'
import { type BuiltPage, startBuiltPage } from './built-page.ts'

/** Starts a browser for all tests of a file. Returns a function that opens the given HTML file of `window/` in it. */
export async function useBuiltPage(file: string): Promise<BuiltPage['open']> {
  const { open, close } = await startBuiltPage(file)
  afterAll(close)
  return open
}
