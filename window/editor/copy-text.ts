import type { ClipboardEvent } from 'react'

/**
 * What goes into a mail or another program carries no addresses that only this journal knows, and no signs that nobody wrote:
 * the editor kit puts one into each empty line, a backslash behind each line that another one follows in its paragraph, and
 * the end of a line in place of the blanks around copied words.
 */
export function copyOnlyWords({ clipboardData }: ClipboardEvent) {
  const page = clipboardData.getData('text/html')
  const text = clipboardData.getData('text/plain')
  if (!page) return
  const words = page.replaceAll(/ data-url="orvale-attachment:[^"]*"/g, '').replaceAll('\ufffc', '<br>')
  const [before = '', after = ''] = [/^ +/, / +$/].map((edge) => edge.exec(words)?.[0])
  const lines = text.replace(/\\\n(?!\n|\s*([*-]|\d+\.)\s)/g, '\n').trim()
  clipboardData.setData('text/html', words)
  clipboardData.setData('text/plain', before + lines + after)
}
