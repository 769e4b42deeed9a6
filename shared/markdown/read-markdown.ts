/**
 * How the program reads Markdown, wherever it comes from: moments, messages, answers and chapters. People and models write
 * freely, and whatever is no clear sign stays as it was written.
 *
 * - "5~6 hours, 7~8 on Sundays" strikes nothing out; only "~~" does.
 * - HTML is text.
 * - "[Anna]: hello" is no address for later, which nobody would see.
 * - "**注意：**明天" is bold, though no blank follows, since Chinese and Japanese have none.
 */

import type { ListItem, Root } from 'mdast'
import { type CompileContext, type Extension, fromMarkdown, type Token } from 'mdast-util-from-markdown'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { cjkFriendlyExtension } from 'micromark-extension-cjk-friendly'
import { gfm } from 'micromark-extension-gfm'

type Syntax = ReturnType<typeof gfm>

export const markdownSyntax: Syntax[] = [
  withoutMailAddresses(gfm({ singleTilde: false })),
  cjkFriendlyExtension(),
  { disable: { null: ['htmlFlow', 'htmlText', 'definition', 'gfmFootnoteDefinition', 'gfmFootnoteCall'] } },
]

export const markdownTree: Extension[] = [
  // What they find in the finished tree would have no place in the text.
  ...gfmFromMarkdown().map(({ transforms: _, ...extension }) => extension),
  { exit: { listItemPrefix: keepMarker } },
]

/** Fails for what is nested too deeply to be read. */
export function readMarkdown(markdown: string): Root {
  return fromMarkdown(markdown, { extensions: markdownSyntax, mdastExtensions: markdownTree })
}

declare module 'mdast' {
  interface ListItemData {
    /** As it was written, such as "24." */
    marker?: string
    /** What the page's own element gets. */
    hProperties?: { value?: string }
  }
}

/**
 * Markdown counts on from a list's first number, and lines that begin with dates, such as "24. Dezember" and "31. Dezember",
 * would get another day. So each item keeps its own.
 */
function keepMarker(this: CompileContext, token: Token): void {
  const item = this.stack.at(-1) as ListItem
  const marker = this.sliceSerialize(token).trim()
  const value = Number.parseInt(marker, 10)
  if (value >= 0) item.data = { marker, hProperties: { value: `${value}` } }
}

/** They lead nowhere in the program, and looking for one in each word takes ten times as long as all the rest. */
function withoutMailAddresses({ text, ...syntax }: Syntax): Syntax {
  const entries = Object.entries(text ?? {}).map(([code, constructs]) => {
    return [code, [constructs ?? []].flat().filter(({ name }) => name !== 'emailAutolink')]
  })
  return { ...syntax, text: Object.fromEntries(entries.filter(([, constructs]) => constructs?.length)) }
}
