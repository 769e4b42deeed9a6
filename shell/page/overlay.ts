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

/** Draws the message boxes and menus that the main process asks for, and sends back the index of the chosen button. */
export function handleDialogRequests({ onShellMessage, sendToShell }: MainConnection): void {
  const open = new Map<number, OpenDialog>()
  const pointer = { x: 0, y: 0 }
  for (const type of ['pointerdown', 'contextmenu'] as const) {
    addEventListener(type, ({ clientX, clientY }) => Object.assign(pointer, { x: clientX, y: clientY }), true)
  }

  onShellMessage('show-dialog', (id, content) => {
    const drawn = drawDialog(content as PageDialog, pointer, (choice) => {
      open.delete(id as number)
      sendToShell('dialog-answered', id, choice)
    })
    open.set(id as number, drawn)
    sendToShell('dialog-shown', id)
  })
  onShellMessage('remove-dialog', (id) => {
    open.get(id as number)?.host.remove()
    open.delete(id as number)
  })

  // Hide key presses from the page's listeners while a dialog is open. The keys' default actions (Tab, Enter, Escape)
  // still work.
  for (const type of ['keydown', 'keypress', 'keyup'] as const) {
    addEventListener(
      type,
      (event) => {
        const top = [...open.values()].at(-1)
        if (!top) return
        if (type === 'keydown') moveFocus(top, event)
        event.stopImmediatePropagation()
      },
      true,
    )
  }
}

interface OpenDialog {
  host: HTMLElement
  buttons: HTMLButtonElement[]
}

function drawDialog(
  content: PageDialog,
  pointer: { x: number; y: number },
  onChoice: (choice: number) => void,
): OpenDialog {
  const isMenu = content.kind === 'menu'
  const host = document.createElement('div')
  host.style.display = 'contents' // takes no place in the page's layout
  const root = host.attachShadow({ mode: 'open' })
  const style = new CSSStyleSheet()
  style.replaceSync(STYLE)
  root.adoptedStyleSheets = [style]

  const add = <Tag extends keyof HTMLElementTagNameMap>(parent: ParentNode, tag: Tag, className = '', text = '') => {
    const element = document.createElement(tag)
    element.className = className
    element.textContent = text
    parent.append(element)
    return element
  }
  const dialog = add(root, 'dialog', content.kind)
  dialog.role = isMenu ? 'menu' : 'alertdialog'
  if (content.message) {
    add(dialog, 'h2', '', content.message)
    dialog.ariaLabel = content.message
  }
  if (content.detail) {
    add(dialog, 'p', '', content.detail).id = 'detail'
    dialog.setAttribute('aria-describedby', 'detail')
  }

  const closeDialog = (choice: number) => {
    if (!host.isConnected) return
    dialog.close() // gives the focus back to where it was
    host.remove()
    onChoice(choice)
  }
  const row = add(dialog, 'div', 'buttons')
  const buttons = content.buttons.map((label, index) => {
    const isAction = !isMenu && index !== content.cancelButton && index === content.buttons.length - 1
    const button = add(row, 'button', isAction ? 'action' : '', label)
    if (isMenu) {
      button.role = 'menuitem'
      button.addEventListener('pointermove', () => button.focus())
    }
    button.addEventListener('click', () => closeDialog(index))
    return button
  })
  dialog.addEventListener('close', () => closeDialog(content.cancelButton))
  dialog.addEventListener('contextmenu', (event) => event.preventDefault())

  document.documentElement.append(host)
  // Menus are modal too, so that a click outside only closes the menu, and a focus trap of the page can't take the
  // focus away from it.
  if (isMenu) dialog.setAttribute('closedby', 'any')
  dialog.showModal()
  if (isMenu) placeMenu(dialog, pointer)
  buttons[content.defaultButton]?.focus()
  return { host, buttons }
}

function placeMenu(dialog: HTMLDialogElement, { x, y }: { x: number; y: number }): void {
  const { offsetWidth: width, offsetHeight: height } = dialog
  const left = Math.max(4, Math.min(x, innerWidth - width - 4))
  const top = y + height + 4 > innerHeight ? Math.max(4, y - height) : y
  dialog.style.inset = `${top}px auto auto ${left}px`
}

function moveFocus({ buttons }: OpenDialog, event: KeyboardEvent): void {
  const focused = buttons.findIndex((button) => button.matches(':focus'))
  const nextByKey: Record<string, number> = {
    ArrowDown: focused + 1,
    ArrowRight: focused + 1,
    ArrowUp: focused - 1,
    ArrowLeft: focused - 1,
  }
  const next = event.key === 'Home' ? 0 : event.key === 'End' ? -1 : nextByKey[event.key]
  if (next === undefined) return
  event.preventDefault()
  buttons.at(next % buttons.length)?.focus() // -1 is the last button
}
