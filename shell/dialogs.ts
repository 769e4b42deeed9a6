import { execFile } from 'node:child_process'
import { chooseSavePath } from './save-dialog.ts'
import type { Dialogs, MessageBox, ShellWindow } from './shell.ts'
import { AppWindow } from './window.ts'

/** Message boxes and menus over the application's own pages, and a box on its own where no page can show it. */
export function drawnDialogs(name: string, onUnshownBox: (box: MessageBox) => void): Dialogs {
  return {
    async messageBox(window, box) {
      const usable = asUsable(window)
      if (usable) {
        void usable.focus().catch(() => {})
        const choice = await usable.ask({ kind: 'box', ...box })
        if (choice !== undefined) return choice
        if (usable.isDestroyed) return box.cancelButton
      }
      const choice = await freeStandingBox(name, box)
      if (choice !== undefined) return choice
      onUnshownBox(box)
      return box.cancelButton
    },

    async menu(window, items) {
      const choice = await asUsable(window)?.ask({ kind: 'menu', buttons: items, defaultButton: 0, cancelButton: -1 })
      return choice === undefined || choice < 0 ? null : choice
    },

    async saveFile(window, dialog) {
      // The desktop's dialog can't be attached to the window, which would otherwise go on under it.
      const disabled = window?.isEnabled ? window : null
      disabled?.setEnabled(false)
      try {
        return await chooseSavePath(dialog)
      } finally {
        disabled?.setEnabled(true)
      }
    },
  }
}

function asUsable(window: ShellWindow | null): AppWindow | undefined {
  return window instanceof AppWindow && window.isVisible && !window.isCrashed ? window : undefined
}

/** Answers undefined where no such box can be had. */
function freeStandingBox(name: string, { message, detail, buttons, cancelButton }: MessageBox) {
  const text = detail ? `${message}\n\n${detail}` : message
  const args = ['--question', '--switch', '--no-markup', `--title=${name}`, `--text=${text}`]
  return new Promise<number | undefined>((resolve) => {
    if (process.platform !== 'linux' || !(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)) return resolve(undefined)
    execFile('zenity', [...args, ...buttons.map((label) => `--extra-button=${label}`)], (error, output) => {
      const chosen = buttons.indexOf(output.trim())
      if (chosen >= 0) resolve(chosen)
      else resolve(error?.code === 1 ? cancelButton : undefined) // 1: the box was closed
    })
  })
}
