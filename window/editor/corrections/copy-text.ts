import type { ClipboardEvent } from 'react'

/** Matches the `data-url` attribute of an image that is stored in the journal. Other programs can't open its URL. */
const STORED_IMAGE_URL = / data-url="orvale-attachment:[^"]*"/g
/** The character that BlockNote adds to each empty line. */
const EMPTY_LINE_CHARACTER = '\ufffc'
/**
 * Matches the backslash that BlockNote adds before each line break within a paragraph. A backslash at the end of a
 * paragraph, before an empty line or a list item, was written by the user and is kept.
 */
const ADDED_BACKSLASH = /\\\n(?!\n|\s*([*-]|\d+\.)\s)/g
const STARTS_WITH_BLOCK = /^<(p|h\d|[uo]l|blockquote|table|hr|details)\b/

/**
 * Cleans the text that is copied for other programs. It removes the URLs of images, and characters that the user didn't
 * write.
 */
export function cleanCopiedText({ clipboardData }: ClipboardEvent) {
  const html = clipboardData.getData('text/html')
  const text = clipboardData.getData('text/plain')
  if (!html) return
  const cleanHtml = html.replaceAll(STORED_IMAGE_URL, '').replaceAll(EMPTY_LINE_CHARACTER, '<br>')
  const isWithinParagraph = !STARTS_WITH_BLOCK.test(cleanHtml)
  const cleanText = isWithinParagraph ? convertHtmlToText(cleanHtml) : text.replace(ADDED_BACKSLASH, '\n').trim()
  clipboardData.setData('text/html', cleanHtml)
  clipboardData.setData('text/plain', cleanText)
}

/**
 * Returns the plain text of a selection within one paragraph. BlockNote's own plain text lacks the whitespace at both
 * ends and the line breaks, and starts a new line at each link.
 */
function convertHtmlToText(html: string): string {
  const template = document.createElement('template')
  template.innerHTML = html
  for (const lineBreak of template.content.querySelectorAll('br')) lineBreak.replaceWith('\n')
  for (const link of template.content.querySelectorAll('a')) {
    const url = link.getAttribute('href')
    const text = link.textContent
    if (text !== url) link.replaceWith(`[${text}](${url})`)
  }
  return template.content.textContent
}
