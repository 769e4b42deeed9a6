/**
 * Every way out of the journal goes through here: it warns about work that would be lost, lets the window save what is
 * still being typed, and only then quits or locks.
 */

import { createLogger } from '#services/logging/logger.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { getAnalysisManager } from '../analysis/analysis-manager.ts'
import { recomputeAppState } from '../app-state/app-state.ts'
import { getReflectionTurnManager } from '../chat/turn-manager.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { lockDatabase } from '../db/connection.ts'
import { desktop } from '../desktop.ts'
import { getSynthesisManager } from '../synthesis/synthesis-manager.ts'
import { isUpdateInstallInProgress } from '../updater/app-update.ts'
import { finalizeQuitAndExit } from './finalize.ts'
import { savePendingEdits } from './pending-edits.ts'
import { runEach } from './run-each.ts'
import { stopBackgroundWork } from './stop-background-work.ts'

const log = createLogger('ShutdownCoordinator')

type ShutdownAction = 'quit' | 'hide_and_lock'

const BOX_TEXTS = {
  quit: { message: 'Quit Orvale?', consequence: 'Quitting will interrupt this work.', confirm: 'Quit' },
  hide_and_lock: {
    message: 'Lock and close your journal?',
    consequence: 'Locking will interrupt this work.',
    confirm: 'Lock and Close',
  },
}

let activeRequest: Promise<void> | null = null
let quitAuthorized = false

/** True once the user's quit has passed the warning and the save. It is never taken back. */
export const isQuitAuthorized = () => quitAuthorized

/** Resolves once no request is open any more, whatever came of it. */
export const shutdownSettled = async () => activeRequest

/** While one request runs, every further one shares it, whatever it asks for. Never rejects. */
export function requestShutdown(
  action: ShutdownAction,
  { sourceWindow = null }: { sourceWindow?: ShellWindow | null } = {},
): Promise<void> {
  activeRequest ??= runShutdown(action, sourceWindow)
    .catch((error) => log.error('Shutdown failed', { action, error }))
    .finally(() => {
      activeRequest = null
    })
  return activeRequest
}

/** What the platform's quit keys and the last closed window lead to. */
export function quit(): void {
  if (isUpdateInstallInProgress()) return
  if (quitAuthorized) void finalizeQuitAndExit()
  else void requestShutdown('quit')
}

let signalled = false

/**
 * Whoever asks again after a refusal means it: then everything that can be saved is saved, and the program ends. One Ctrl-C
 * may arrive twice, from the terminal and from the process that started this one, so while a request is open it counts once.
 */
export function quitOnSignal(): void {
  if (signalled && activeRequest === null) void saveAndQuit()
  else quit()
  signalled = true
}

async function saveAndQuit(): Promise<void> {
  await savePendingEdits(findTargetWindow(null))
  await finalizeQuitAndExit()
}

async function runShutdown(action: ShutdownAction, sourceWindow: ShellWindow | null): Promise<void> {
  const window = findTargetWindow(sourceWindow)
  if (!(await confirmInterruption(action, window))) return

  const disabledHere = window?.isEnabled === true
  if (disabledHere) window.setEnabled(false)
  try {
    if (!(await savePendingEdits(window))) {
      log.warn('Shutdown cancelled because local edits could not be saved', { action })
      return
    }
    if (action === 'quit') {
      quitAuthorized = true
      quit()
    } else {
      await lockAndHide(window)
    }
  } finally {
    if (disabledHere && !quitAuthorized && !window.isDestroyed) window.setEnabled(true)
  }
}

function findTargetWindow(sourceWindow: ShellWindow | null): ShellWindow | null {
  if (sourceWindow && !sourceWindow.isDestroyed) return sourceWindow
  return desktop().focusedWindow ?? [...desktop().windows][0] ?? null
}

async function confirmInterruption(action: ShutdownAction, window: ShellWindow | null): Promise<boolean> {
  const warnings = [
    (getAnalysisManager()?.getActiveJobCount() ?? 0) > 0 && 'Orvale is still analyzing entries.',
    getReflectionTurnManager().hasActiveTurns() && 'Orvale is still writing a chat reply.',
    getSynthesisManager()?.getIsGenerating() && 'Orvale is still generating a chapter.',
  ].filter((warning) => typeof warning === 'string')
  if (warnings.length === 0) return true

  const texts = BOX_TEXTS[action]
  const chosen = await desktop().dialogs.messageBox(window?.isVisible ? window : null, {
    message: texts.message,
    detail: [...warnings, texts.consequence].join(' '),
    buttons: ['Cancel', texts.confirm],
    defaultButton: 0,
    cancelButton: 0,
  })
  return chosen === 1
}

async function lockAndHide(window: ShellWindow | null): Promise<void> {
  // A window can't be hidden here, only put away.
  const hide = () => (window && !window.isDestroyed ? window.setState('minimized') : undefined)
  const steps = [stopBackgroundWork, lockDatabase, clearDEK, recomputeAppState, hide]
  await runEach(log, 'Error while locking the journal', steps)
}
