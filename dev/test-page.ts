import { afterAll } from 'vitest'
import { type BuiltPage, startBuiltPage } from './built-page.ts'

/**
 * Starts a browser that all tests of the current test file share. Returns a function that opens `file`, an HTML file in
 * `window/`, in this browser.
 */
export async function useBuiltPage(file: string): Promise<BuiltPage['open']> {
  const { open, close } = await startBuiltPage(file)
  afterAll(close)
  return open
}
