import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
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

function OpenMenu({ x, y, dictionarySuggestions, misspelledWord, close }: SpellingMenu & { close: () => void }) {
  const menu = useRef<HTMLDivElement>(null)
  const [place, setPlace] = useState({ left: 0, top: 0 })

  // Measured anew for other words too, which change its size.
  useLayoutEffect(() => {
    const { width, height } = menu.current?.getBoundingClientRect() ?? new DOMRect()
    setPlace({ left: keepInside(x, width, window.innerWidth), top: keepInside(y, height, window.innerHeight) })
  }, [x, y, dictionarySuggestions, misspelledWord])

  const closeFromOutside = useEffectEvent((event: Event) => {
    const isInside = event.target instanceof Node && menu.current?.contains(event.target)
    if (event instanceof KeyboardEvent ? event.key === 'Escape' : !isInside || event.type === 'scroll') close()
  })
  useEffect(() => {
    const watchers = new AbortController()
    // Before any view handles them.
    const options = { capture: true, signal: watchers.signal }
    for (const event of ['pointerdown', 'contextmenu', 'scroll', 'resize', 'keydown'])
      window.addEventListener(event, (event) => closeFromOutside(event), options)
    return () => watchers.abort()
  }, [])

  async function choose(request: Promise<void>) {
    await request.catch((error) => console.error('[SpellcheckContextMenu]', error))
    close()
  }

  return (
    <div className="pointer-events-none fixed inset-0 z-100">
      <DropdownMenuSurface
        ref={menu}
        role="menu"
        className="pointer-events-auto absolute w-55"
        style={place}
        // The word is replaced in the field that has the focus.
        onMouseDown={(event) => event.preventDefault()}
      >
        {dictionarySuggestions.map((word) => (
          <Item key={word} onClick={() => choose(window.shellAPI.replaceMisspelling(word))}>
            {word}
          </Item>
        ))}
        {dictionarySuggestions.length > 0 && misspelledWord && <hr className="mx-2.5 my-1 border-line" />}
        {misspelledWord && (
          <Item onClick={() => choose(window.shellAPI.addWordToDictionary(misspelledWord))}>Add to dictionary</Item>
        )}
      </DropdownMenuSurface>
    </div>
  )
}

function Item({ onClick, children }: { onClick: () => void; children: string }) {
  return (
    <DropdownMenuItemSurface role="menuitem" tabIndex={-1} className="hover:bg-hover" onClick={onClick}>
      {children}
    </DropdownMenuItemSurface>
  )
}

/** Where the menu doesn't fit, it stays at the near edge. */
function keepInside(position: number, size: number, room: number): number {
  const last = Math.max(SPELLCHECK_MENU_MARGIN_PX, room - size - SPELLCHECK_MENU_MARGIN_PX)
  return Math.min(Math.max(position, SPELLCHECK_MENU_MARGIN_PX), last)
}
