import { extendTailwindMerge } from 'tailwind-merge'

/**
 * The names that `theme.css` defines. Without this list, `tailwind-merge` can't tell `text-label`, a size, from
 * `text-ink`, a colour.
 */
const mergeClassNames = extendTailwindMerge({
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

/** Joins class names. If two of them set the same CSS property, only the later one is kept. */
export function cn(...classes: (string | false | null | undefined)[]): string {
  return mergeClassNames(classes)
}
