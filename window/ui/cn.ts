import { extendTailwindMerge } from 'tailwind-merge'

/** The names of `theme.css` that the merger can't tell from other utilities with the same prefix. */
const merge = extendTailwindMerge({
  override: {
    theme: {
      text: ['note', 'label', 'ui', 'lead', 'read', 'write', 'quote', 'h3', 'h2', 'h1', 'cover'],
      font: ['book', 'ui', 'code'],
      radius: ['mark', 'control', 'card', 'sheet', 'picture'],
      shadow: ['control', 'float', 'dialog'],
      ease: ['settle'],
      animate: ['open', 'spin', 'wait', 'caret'],
    },
  },
  extend: {
    theme: {
      spacing: ['bar', 'sidebar', 'panel'],
      container: ['form', 'write', 'read', 'page', 'wide'],
    },
  },
})

/** Joins class lists; where two set the same thing, the later one wins. */
export function cn(...classes: (string | false | null | undefined)[]): string {
  return merge(classes)
}
