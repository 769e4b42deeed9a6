import { execFile } from 'node:child_process'
import { chooseSavePath } from './save-dialog.ts'
import type { Dialogs, MessageBox, ShellWindow } from './shell.ts'
import { AppWindow } from './window.ts'

/**
 * Creates the dialogs of a shell. Message boxes and menus are drawn over the application's page. If no page can show a
 * message box, it opens in a window of its own.
 */
export function createDialogs(name: string, onMessageBoxNotShown: (box: MessageBox) => void): Dialogs {
  return {
    async messageBox(window, box) {
      const choice = (await showMessageBoxInPage(window, box)) ?? (await showZenityMessageBox(name, box))
      if (choice !== undefined) return choice
      onMessageBoxNotShown(box)
      return box.cancelButton
    },

    async menu(window, items) {
      const choice = await getUsableWindow(window)?.showDialog({
        kind: 'menu',
        buttons: items,
        defaultButton: 0,
        cancelButton: -1,
      })
      return choice === undefined || choice < 0 ? null : choice
    },

    async saveFile(window, dialog) {
      // The save dialog can't be attached to our window, so disable the window until the dialog is closed.
      const disabledWindow = window?.isEnabled ? window : null
      disabledWindow?.setEnabled(false)
      try {
        return await chooseSavePath(dialog)
      } finally {
        disabledWindow?.setEnabled(true)
      }
    },
  }
}

function getUsableWindow(window: ShellWindow | null): AppWindow | undefined {
  return window instanceof AppWindow && window.isVisible && !window.isCrashed ? window : undefined
}

/**
 * Draws a message box over the window's page. Returns the index of the chosen button, or undefined if the page can't
 * show the box.
 */
async function showMessageBoxInPage(window: ShellWindow | null, box: MessageBox): Promise<number | undefined> {
  const usableWindow = getUsableWindow(window)
  if (!usableWindow) return undefined
  void usableWindow.focus().catch(() => {})
  const choice = await usableWindow.showDialog({ kind: 'box', ...box })
  const wasWindowClosed = choice === undefined && usableWindow.isDestroyed
  return wasWindowClosed ? box.cancelButton : choice
}

/**
 * Shows a message box in a window of its own, which only works on Linux. Returns the index of the chosen button, or
 * undefined if the box can't be shown.
 */
async function showZenityMessageBox(name: string, box: MessageBox): Promise<number | undefined> {
  const hasDisplay = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
  if (process.platform !== 'linux' || !hasDisplay) return undefined
  const text = box.detail ? `${box.message}\n\n${box.detail}` : box.message
  const args = ['--question', '--switch', '--no-markup', `--title=${name}`, `--text=${text}`]
  const buttonArgs = box.buttons.map((label) => `--extra-button=${label}`)
  return new Promise((resolve) => {
    execFile('zenity', [...args, ...buttonArgs], (error, output) => {
      const chosenIndex = box.buttons.indexOf(output.trim())
      const wasClosed = error?.code === 1
      if (chosenIndex >= 0) resolve(chosenIndex)
      else resolve(wasClosed ? box.cancelButton : undefined)
    })
  })
}
