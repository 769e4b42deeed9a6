import type { ClipboardEvent } from 'react'

/**
 * What goes into a mail or another program carries no addresses that only this journal knows, and no signs that nobody wrote:
 * the editor kit puts one into each empty line, and a backslash behind each line that another one follows in its paragraph.
 */
export function copyOnlyWords({ clipboardData }: ClipboardEvent) {
  const page = clipboardData.getData('text/html')
  const text = clipboardData.getData('text/plain')
  if (!page) return
  const words = page.replaceAll(/ data-url="orvale-attachment:[^"]*"/g, '').replaceAll('\ufffc', '<br>')
  const isWithinParagraph = !/^<(p|h\d|[uo]l|blockquote|table|hr|details)\b/.test(words)
  const lines = text.replace(/\\\n(?!\n|\s*([*-]|\d+\.)\s)/g, '\n').trim()
  clipboardData.setData('text/html', words)
  clipboardData.setData('text/plain', isWithinParagraph ? textWithin(words) : lines)
}

/** Of a piece of a paragraph the kit loses the blanks at the edges and the ends of lines, and it ends a line at each link. */
function textWithin(paragraph: string): string {
  const sheet = document.createElement('template')
  sheet.innerHTML = paragraph
  for (const lineEnd of sheet.content.querySelectorAll('br')) lineEnd.replaceWith('\n')
  for (const link of sheet.content.querySelectorAll('a')) {
    const address = link.getAttribute('href')
    if (link.textContent !== address) link.replaceWith(`[${link.textContent}](${address})`)
  }
  return sheet.content.textContent
}
