import { Fragment, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { SpellcheckContextMenu as SpellingMenu } from '#shared/bridge/shell.ts'
import { DropdownMenuItemSurface, DropdownMenuSurface } from '../ui/dropdown-menu.tsx'

const SPELLCHECK_MENU_MARGIN_PX = 8

/** Opens a menu with corrections when the user right-clicks a misspelled word. */
export function SpellcheckContextMenu() {
  const [menu, setMenu] = useState<SpellingMenu | null>(null)
  useEffect(() => window.shellAPI?.onSpellcheckContextMenu?.(setMenu), [])
  if (!menu || (menu.dictionarySuggestions.length === 0 && !menu.misspelledWord)) return null
  return <OpenMenu {...menu} close={() => setMenu(null)} />
}

const MODIFIER_KEYS = ['Shift', 'Control', 'Alt', 'Meta', 'AltGraph']

function OpenMenu({ x, y, dictionarySuggestions, misspelledWord, close }: SpellingMenu & { close: () => void }) {
  const menu = useRef<HTMLDivElement>(null)
  const [position, setPosition] = useState({ left: 0, top: 0 })
  const [highlightedIndex, setHighlightedIndex] = useState(-1)

  const items = dictionarySuggestions.map((word) => ({
    label: word,
    run: () => window.shellAPI.replaceMisspelling(word),
  }))
  if (misspelledWord)
    items.push({ label: 'Add to dictionary', run: () => window.shellAPI.addWordToDictionary(misspelledWord) })
  const lastIndex = items.length - 1

  // Move the menu so that all of it is inside the window. Repeat this for each new word, because the number of
  // corrections changes the menu's size.
  useLayoutEffect(() => {
    const { width, height } = menu.current?.getBoundingClientRect() ?? new DOMRect()
    setPosition({ left: keepInWindow(x, width, window.innerWidth), top: keepInWindow(y, height, window.innerHeight) })
    setHighlightedIndex(-1)
  }, [x, y, dictionarySuggestions, misspelledWord])

  const closeFromOutside = useEffectEvent((event: Event) => {
    const isInside = event.target instanceof Node && menu.current?.contains(event.target)
    if (!isInside || event.type === 'scroll') close()
  })
  // The menu never gets the focus, because the correction is inserted in the focused text field. So it handles the keys
  // before they reach that field.
  const handleKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (MODIFIER_KEYS.includes(event.key)) return
    const highlightedItem = items[highlightedIndex]
    if (event.key === 'ArrowDown') setHighlightedIndex(highlightedIndex === lastIndex ? 0 : highlightedIndex + 1)
    else if (event.key === 'ArrowUp') setHighlightedIndex(highlightedIndex > 0 ? highlightedIndex - 1 : lastIndex)
    else if (event.key === 'Enter' && highlightedItem) void runAndClose(highlightedItem.run)
    else if (event.key === 'Escape') close()
    else return close() // any other key closes the menu and is typed as usual
    event.preventDefault()
    event.stopImmediatePropagation()
  })
  useEffect(() => {
    const controller = new AbortController()
    // With `capture`, these listeners are called before those of the page.
    const options = { capture: true, signal: controller.signal }
    for (const event of ['pointerdown', 'contextmenu', 'scroll', 'resize'])
      window.addEventListener(event, (event) => closeFromOutside(event), options)
    window.addEventListener('keydown', (event) => handleKeyDown(event), options)
    return () => controller.abort()
  }, [])

  async function runAndClose(run: () => Promise<void>) {
    await run().catch((error) => console.error('[SpellcheckContextMenu]', error))
    close()
  }

  return (
    <div className="pointer-events-none fixed inset-0 z-100">
      <DropdownMenuSurface
        ref={menu}
        role="menu"
        className="pointer-events-auto absolute w-55"
        style={position}
        onMouseDown={(event) => event.preventDefault()}
      >
        {items.map(({ label, run }, index) => (
          <Fragment key={label}>
            {misspelledWord && index > 0 && index === lastIndex && <hr className="mx-2.5 my-1 border-line" />}
            <DropdownMenuItemSurface
              role="menuitem"
              tabIndex={-1}
              className="hover:bg-hover"
              data-highlighted={index === highlightedIndex || undefined}
              onClick={() => runAndClose(run)}
            >
              {label}
            </DropdownMenuItemSurface>
          </Fragment>
        ))}
      </DropdownMenuSurface>
    </div>
  )
}

function keepInWindow(position: number, menuSize: number, windowSize: number): number {
  const maxPosition = Math.max(SPELLCHECK_MENU_MARGIN_PX, windowSize - menuSize - SPELLCHECK_MENU_MARGIN_PX)
  return Math.min(Math.max(position, SPELLCHECK_MENU_MARGIN_PX), maxPosition)
}
