import type { FloatingUIOptions } from '@blocknote/react'

/**
 * Centres the side menu on the first line of the block. BlockNote would position the menu for the font sizes of
 * BlockNote's own theme.
 */
export const alignWithFirstLine: Partial<FloatingUIOptions> = {
  useFloatingOptions: {
    middleware: [
      {
        name: 'alignWithFirstLine',
        fn({ x, y, elements: { reference, floating: menu } }) {
          const block = reference instanceof Element ? reference : reference.contextElement
          const text = block?.querySelector('.bn-inline-content')
          if (!block || !text) return { x, y }
          const lineTop = text.getBoundingClientRect().top - block.getBoundingClientRect().top
          const lineHeight = Number.parseFloat(getComputedStyle(text).lineHeight)
          const spaceAboveMenu = (lineHeight - menu.offsetHeight) / 2
          return { x, y: y + lineTop + spaceAboveMenu }
        },
      },
    ],
  },
}
