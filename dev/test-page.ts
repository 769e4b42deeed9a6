import { afterAll } from 'vitest'
import { type BuiltPage, startBuiltPage } from './built-page.ts'

/** One HTML file of the window in a real browser, for all tests of a file. Answers how to open it. */
export async function useBuiltPage(file: string): Promise<BuiltPage['open']> {
  const { open, close } = await startBuiltPage(file)
  afterAll(close)
  return open
}
