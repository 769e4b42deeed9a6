import type { ClipboardEvent } from 'react'

/**
 * Cleans the text that is copied for other programs. It removes the URLs of images, which work only in this journal,
 * and characters that the user didn't write: BlockNote adds one to each empty line, and a backslash to each line break
 * within a paragraph.
 */
export function cleanCopiedText({ clipboardData }: ClipboardEvent) {
  const html = clipboardData.getData('text/html')
  const text = clipboardData.getData('text/plain')
  if (!html) return
  const cleanHtml = html.replaceAll(/ data-url="orvale-attachment:[^"]*"/g, '').replaceAll('\ufffc', '<br>')
  const isWithinParagraph = !/^<(p|h\d|[uo]l|blockquote|table|hr|details)\b/.test(cleanHtml)
  const cleanText = text.replace(/\\\n(?!\n|\s*([*-]|\d+\.)\s)/g, '\n').trim()
  clipboardData.setData('text/html', cleanHtml)
  clipboardData.setData('text/plain', isWithinParagraph ? getPlainText(cleanHtml) : cleanText)
}

/**
 * Returns the plain text of a selection within one paragraph. BlockNote's own plain text lacks the whitespace at both
 * ends and the line breaks, and starts a new line at each link.
 */
function getPlainText(paragraph: string): string {
  const template = document.createElement('template')
  template.innerHTML = paragraph
  for (const lineEnd of template.content.querySelectorAll('br')) lineEnd.replaceWith('\n')
  for (const link of template.content.querySelectorAll('a')) {
    const address = link.getAttribute('href')
    if (link.textContent !== address) link.replaceWith(`[${link.textContent}](${address})`)
  }
  return template.content.textContent
}
