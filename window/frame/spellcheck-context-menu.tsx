import { Fragment, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { SpellcheckContextMenu as SpellingMenu } from '#shared/bridge/shell.ts'
import { DropdownMenuItemSurface, DropdownMenuSurface } from '../ui/dropdown-menu.tsx'

/** The least distance between the menu and the window's edges. */
const SPELLCHECK_MENU_MARGIN_PX = 8

/** Offers corrections for a misspelled word, wherever in the window it stands. */
export function SpellcheckContextMenu() {
  const [menu, setMenu] = useState<SpellingMenu | null>(null)
  useEffect(() => window.shellAPI?.onSpellcheckContextMenu?.(setMenu), [])
  if (!menu || (menu.dictionarySuggestions.length === 0 && !menu.misspelledWord)) return null
  return <OpenMenu {...menu} close={() => setMenu(null)} />
}

const KEY_STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 }
const MODIFIERS = ['Shift', 'Control', 'Alt', 'Meta', 'AltGraph']

function OpenMenu({ x, y, dictionarySuggestions, misspelledWord, close }: SpellingMenu & { close: () => void }) {
  const menu = useRef<HTMLDivElement>(null)
  const [place, setPlace] = useState({ left: 0, top: 0 })
  const [highlighted, setHighlighted] = useState(-1)
  const choices = [
    ...dictionarySuggestions.map((word) => ({ label: word, choose: () => window.shellAPI.replaceMisspelling(word) })),
    ...(misspelledWord
      ? [{ label: 'Add to dictionary', choose: () => window.shellAPI.addWordToDictionary(misspelledWord) }]
      : []),
  ]

  // Measured anew for other words too, which change its size.
  useLayoutEffect(() => {
    const { width, height } = menu.current?.getBoundingClientRect() ?? new DOMRect()
    setPlace({ left: keepInside(x, width, window.innerWidth), top: keepInside(y, height, window.innerHeight) })
    setHighlighted(-1)
  }, [x, y, dictionarySuggestions, misspelledWord])

  const closeFromOutside = useEffectEvent((event: Event) => {
    const isInside = event.target instanceof Node && menu.current?.contains(event.target)
    if (!isInside || event.type === 'scroll') close()
  })
  // The word is replaced in the field that has the focus, so the focus stays there and the keys are taken on their way.
  const takeKey = useEffectEvent((event: KeyboardEvent) => {
    if (MODIFIERS.includes(event.key)) return
    const step = KEY_STEPS[event.key]
    const chosen = event.key === 'Enter' ? choices[highlighted] : undefined
    if (step) setHighlighted((Math.max(highlighted, step > 0 ? -1 : 0) + step + choices.length) % choices.length)
    else if (chosen) void run(chosen.choose)
    else close() // and whoever writes on, writes on
    if (step || chosen || event.key === 'Escape') {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  })
  useEffect(() => {
    const watchers = new AbortController()
    // Before any view handles them.
    const options = { capture: true, signal: watchers.signal }
    for (const event of ['pointerdown', 'contextmenu', 'scroll', 'resize'])
      window.addEventListener(event, (event) => closeFromOutside(event), options)
    window.addEventListener('keydown', (event) => takeKey(event), options)
    return () => watchers.abort()
  }, [])

  async function run(choose: () => Promise<void>) {
    await choose().catch((error) => console.error('[SpellcheckContextMenu]', error))
    close()
  }

  return (
    <div className="pointer-events-none fixed inset-0 z-100">
      <DropdownMenuSurface
        ref={menu}
        role="menu"
        className="pointer-events-auto absolute w-55"
        style={place}
        onMouseDown={(event) => event.preventDefault()}
      >
        {choices.map(({ label, choose }, index) => (
          <Fragment key={label}>
            {misspelledWord && index > 0 && index === choices.length - 1 && <hr className="mx-2.5 my-1 border-line" />}
            <DropdownMenuItemSurface
              role="menuitem"
              tabIndex={-1}
              className="hover:bg-hover"
              data-highlighted={index === highlighted || undefined}
              onClick={() => run(choose)}
            >
              {label}
            </DropdownMenuItemSurface>
          </Fragment>
        ))}
      </DropdownMenuSurface>
    </div>
  )
}

/** Where the menu doesn't fit, it stays at the near edge. */
function keepInside(position: number, size: number, room: number): number {
  const last = Math.max(SPELLCHECK_MENU_MARGIN_PX, room - size - SPELLCHECK_MENU_MARGIN_PX)
  return Math.min(Math.max(position, SPELLCHECK_MENU_MARGIN_PX), last)
}
