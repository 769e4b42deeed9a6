/** The words of a piece of Markdown as a reader sees them, without the signs around them. */
export const plainText = (markdown: string) =>
  markdown
    .replace(/!\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/^\s*(?:#{1,6}|>|[-*+]|\d+[.)])\s+(?:\[[ xX]\]\s+)?/gm, '')
    .replace(/\*\*|__|~~|`+/g, '')
    .replace(/(?<![\p{L}\p{N}])[*_]|[*_](?![\p{L}\p{N}])/gu, '')
    .replace(/\\(?=[^\p{L}\p{N}\s])/gu, '')
    .replace(/^\s*(?:[-*_]\s*){3,}$/gm, '')
    .trim()

/** A line that is bold from end to end is meant as one too. */
export const isHeading = (markdown: string) => /^\s*(?:#{1,6}\s|\*\*[^*]+\*\*:?\s*$)/.test(markdown)
export const isListItem = (markdown: string) => /^\s*(?:[-*+]|\d+[.)])\s/.test(markdown)
