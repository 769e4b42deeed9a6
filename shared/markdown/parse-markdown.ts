/**
 * Parses all Markdown in the program: moments, messages, AI replies and chapters. People and AI models often write
 * characters that only look like Markdown. So the parser differs from standard Markdown:
 *
 * - Only "~~" strikes out text, not "~" as in "5~6 hours, 7~8 on Sundays".
 * - HTML stays text.
 * - "[Anna]: hello" stays text. Standard Markdown would define a link with it and hide the line.
 * - "**注意：**明天" is bold, although no space follows. Chinese and Japanese are written without spaces.
 */

import type { ListItem, Root } from 'mdast'
import { type CompileContext, type Extension, fromMarkdown, type Token } from 'mdast-util-from-markdown'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { cjkFriendlyExtension } from 'micromark-extension-cjk-friendly'
import { gfm } from 'micromark-extension-gfm'

type Syntax = ReturnType<typeof gfm>

export const markdownSyntaxExtensions: Syntax[] = [
  withoutEmailLinks(gfm({ singleTilde: false })),
  cjkFriendlyExtension(),
  { disable: { null: ['htmlFlow', 'htmlText', 'definition', 'gfmFootnoteDefinition', 'gfmFootnoteCall'] } },
]

export const markdownTreeExtensions: Extension[] = [
  // Leave out the transforms: they add links to the finished tree, but without the positions that the program needs.
  ...gfmFromMarkdown().map(({ transforms: _, ...extension }) => extension),
  { exit: { listItemPrefix: storeListMarker } },
]

/** Returns the syntax tree of a text. Throws if blocks are nested too deeply for the parser. */
export function parseMarkdown(markdown: string): Root {
  return fromMarkdown(markdown, { extensions: markdownSyntaxExtensions, mdastExtensions: markdownTreeExtensions })
}

declare module 'mdast' {
  interface ListItemData {
    /** The bullet or number as it is written in the text, such as "24." */
    marker?: string
    /** Attributes for the `<li>` element on the page. */
    hProperties?: { value?: string }
  }
}

/**
 * Stores the number that each list item has in the text. Standard Markdown reads only the first number of a list and
 * counts on from there, so "24. Dezember" and "31. Dezember" would become 24 and 25.
 */
function storeListMarker(this: CompileContext, token: Token): void {
  const item = this.stack.at(-1) as ListItem
  const marker = this.sliceSerialize(token).trim()
  const value = Number.parseInt(marker, 10)
  if (value >= 0) item.data = { marker, hProperties: { value: `${value}` } }
}

/**
 * Turns off links for e-mail addresses. The program can't open them, and looking for them takes ten times as long as
 * parsing everything else.
 */
function withoutEmailLinks({ text, ...syntax }: Syntax): Syntax {
  const textSyntax: NonNullable<Syntax['text']> = {}
  for (const [characterCode, constructs = []] of Object.entries(text ?? {})) {
    const constructList = Array.isArray(constructs) ? constructs : [constructs]
    const otherConstructs = constructList.filter(({ name }) => name !== 'emailAutolink')
    if (otherConstructs.length > 0) textSyntax[characterCode] = otherConstructs
  }
  return { ...syntax, text: textSyntax }
}
