import type { PageDialog } from '../messages.ts'
import type { MainConnection } from './main-connection.ts'

// The style uses the CSS variables of the page's theme. A page without a theme gets the system's colours.
const STYLE = `
  dialog { box-sizing: border-box; border: 0; background: var(--color-raised, Canvas); color: var(--color-ink, CanvasText);
    font: 0.875rem/1.25rem var(--font-ui, system-ui, sans-serif); animation: open 160ms cubic-bezier(0.2, 0.8, 0.2, 1) }
  .box { width: min(24rem, 90vw); padding: 1.25rem; border-radius: 1rem; box-shadow: var(--shadow-dialog, 0 0 0 1px GrayText) }
  .box::backdrop { background: var(--color-scrim, rgb(0 0 0 / 20%)) }
  .menu { margin: 0; min-width: 10rem; max-width: 20rem; padding: 0.25rem; border-radius: 0.75rem;
    box-shadow: var(--shadow-float, 0 0 0 1px GrayText) }
  .menu::backdrop { background: none }
  h2 { margin: 0; font: 380 1.1875rem/1.625rem var(--font-book, serif); overflow-wrap: anywhere }
  p { margin: 0.375rem 0 0; color: var(--color-ink-soft, CanvasText); overflow-wrap: anywhere; white-space: pre-line }
  .box .buttons { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 0.5rem; margin-top: 1.25rem }
  button { appearance: none; border: 0; height: 2rem; border-radius: 0.5rem; background: none; color: inherit;
    font: inherit; cursor: default; user-select: none }
  button:focus-visible { outline: 2px solid var(--color-focus, Highlight); outline-offset: 2px }
  .box button { padding: 0 0.75rem; font-weight: 500; color: var(--color-ink-soft, CanvasText) }
  .box button:hover { background: var(--color-hover, transparent); color: var(--color-ink, CanvasText) }
  .box button.action { background: var(--color-pen, Highlight); color: var(--color-on-pen, HighlightText) }
  .box button.action:hover { background: var(--color-pen-hover, Highlight); color: var(--color-on-pen, HighlightText) }
  .menu button { display: block; width: 100%; padding: 0 0.625rem; text-align: start; overflow: hidden;
    text-overflow: ellipsis; white-space: nowrap }
  .menu button:focus { outline: none; background: var(--color-hover, Highlight) }
  @keyframes open { from { opacity: 0; transform: translateY(4px) scale(0.985) } }
  @media (prefers-reduced-motion: reduce) { dialog { animation: none } }
`

interface Point {
  x: number
  y: number
}

/** Draws the message boxes and menus that the main process asks for, and sends back the index of the chosen button. */
export function handleDialogRequests({ onShellMessage, sendToShell }: MainConnection): void {
  const openDialogs = new Map<number, OpenDialog>()
  let pointer: Point = { x: 0, y: 0 }
  for (const type of ['pointerdown', 'contextmenu'] as const) {
    const rememberPointer = ({ clientX, clientY }: MouseEvent) => {
      pointer = { x: clientX, y: clientY }
    }
    addEventListener(type, rememberPointer, true)
  }

  onShellMessage('show-dialog', (id, content) => {
    const dialog = drawDialog(content as PageDialog, pointer, (choice) => {
      openDialogs.delete(id as number)
      sendToShell('dialog-answered', id, choice)
    })
    openDialogs.set(id as number, dialog)
    sendToShell('dialog-shown', id)
  })
  onShellMessage('remove-dialog', (id) => {
    openDialogs.get(id as number)?.host.remove()
    openDialogs.delete(id as number)
  })

  // Hide key presses from the page's listeners while a dialog is open. The keys' default actions (Tab, Enter, Escape)
  // still work.
  for (const type of ['keydown', 'keypress', 'keyup'] as const) {
    const handleKey = (event: KeyboardEvent) => {
      const topDialog = [...openDialogs.values()].at(-1)
      if (!topDialog) return
      if (type === 'keydown') moveFocusWithKey(topDialog, event)
      event.stopImmediatePropagation()
    }
    addEventListener(type, handleKey, true)
  }
}

interface OpenDialog {
  host: HTMLElement
  buttons: HTMLButtonElement[]
}

function drawDialog(content: PageDialog, pointer: Point, onChoice: (choice: number) => void): OpenDialog {
  const isMenu = content.kind === 'menu'
  const { host, root } = createShadowHost()
  const dialog = appendElement(root, 'dialog', content.kind)
  dialog.role = isMenu ? 'menu' : 'alertdialog'
  addMessageAndDetail(dialog, content)

  const closeDialog = (choice: number) => {
    if (!host.isConnected) return
    dialog.close() // gives the focus back to where it was
    host.remove()
    onChoice(choice)
  }
  const buttons = addButtons(dialog, content, closeDialog)
  dialog.addEventListener('close', () => closeDialog(content.cancelButton))
  dialog.addEventListener('contextmenu', (event) => event.preventDefault())

  document.documentElement.append(host)
  // Menus are modal too, so that a click outside only closes the menu, and a focus trap of the page can't take the
  // focus away from it.
  if (isMenu) dialog.setAttribute('closedby', 'any')
  dialog.showModal()
  if (isMenu) moveMenuToPointer(dialog, pointer)
  buttons[content.defaultButton]?.focus()
  return { host, buttons }
}

/** Creates an element whose content isn't affected by the page's styles. */
function createShadowHost(): { host: HTMLElement; root: ShadowRoot } {
  const host = document.createElement('div')
  host.style.display = 'contents' // takes no place in the page's layout
  const root = host.attachShadow({ mode: 'open' })
  const style = new CSSStyleSheet()
  style.replaceSync(STYLE)
  root.adoptedStyleSheets = [style]
  return { host, root }
}

function addMessageAndDetail(dialog: HTMLDialogElement, { message, detail }: PageDialog): void {
  if (message) {
    appendElement(dialog, 'h2', '', message)
    dialog.ariaLabel = message
  }
  if (detail) {
    appendElement(dialog, 'p', '', detail).id = 'detail'
    dialog.setAttribute('aria-describedby', 'detail')
  }
}

function addButtons(
  dialog: HTMLDialogElement,
  { kind, buttons, cancelButton }: PageDialog,
  onChoice: (choice: number) => void,
): HTMLButtonElement[] {
  const row = appendElement(dialog, 'div', 'buttons')
  return buttons.map((label, index) => {
    const isLast = index === buttons.length - 1
    const isAction = kind === 'box' && isLast && index !== cancelButton
    const button = appendElement(row, 'button', isAction ? 'action' : '', label)
    if (kind === 'menu') {
      button.role = 'menuitem'
      button.addEventListener('pointermove', () => button.focus())
    }
    button.addEventListener('click', () => onChoice(index))
    return button
  })
}

function appendElement<Tag extends keyof HTMLElementTagNameMap>(
  parent: ParentNode,
  tag: Tag,
  className = '',
  text = '',
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag)
  element.className = className
  element.textContent = text
  parent.append(element)
  return element
}

/** Distance in pixels that a menu keeps from the edges of the window. */
const MENU_MARGIN = 4

/** Places the menu below the pointer, or above it if there is too little space. */
function moveMenuToPointer(menu: HTMLDialogElement, { x, y }: Point): void {
  const { offsetWidth: width, offsetHeight: height } = menu
  const rightmost = innerWidth - width - MENU_MARGIN
  const left = Math.max(MENU_MARGIN, Math.min(x, rightmost))
  const fitsBelow = y + height + MENU_MARGIN <= innerHeight
  const top = fitsBelow ? y : Math.max(MENU_MARGIN, y - height)
  menu.style.inset = `${top}px auto auto ${left}px`
}

function moveFocusWithKey({ buttons }: OpenDialog, event: KeyboardEvent): void {
  const focused = buttons.findIndex((button) => button.matches(':focus'))
  const targets: Record<string, number> = {
    ArrowDown: focused + 1,
    ArrowRight: focused + 1,
    ArrowUp: focused - 1,
    ArrowLeft: focused - 1,
    Home: 0,
    End: -1,
  }
  const target = targets[event.key]
  if (target === undefined) return
  event.preventDefault()
  buttons.at(target % buttons.length)?.focus() // -1 is the last button
}
