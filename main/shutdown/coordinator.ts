/**
 * Quits the program or locks the journal without losing anything: warns the user if work would be interrupted, lets the
 * page save what is being typed, and only then quits or locks.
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
import { runCleanupSteps } from './run-cleanup-steps.ts'
import { stopBackgroundWork } from './stop-background-work.ts'

const log = createLogger('ShutdownCoordinator')

type ShutdownAction = 'quit' | 'hide_and_lock'

const DIALOG_TEXTS = {
  quit: { message: 'Quit Orvale?', consequence: 'Quitting will interrupt this work.', confirm: 'Quit' },
  hide_and_lock: {
    message: 'Lock and close your journal?',
    consequence: 'Locking will interrupt this work.',
    confirm: 'Lock and Close',
  },
}

let activeRequest: Promise<void> | null = null
let quitAuthorized = false

/**
 * Returns whether the program is about to end, because the user has agreed and everything is saved. Once this is true,
 * it stays true.
 */
export const isQuitAuthorized = () => quitAuthorized

/** If a request to quit or to lock is running, waits until it has ended, whatever its result. */
export async function waitForActiveRequest(): Promise<void> {
  await activeRequest
}

/**
 * Quits the program or locks the journal, unless the user cancels or something can't be saved. While a request is
 * running, all further calls return its promise, even if they ask for the other action. Never rejects.
 */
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

/**
 * Ends the program if the user has already agreed and everything is saved. Otherwise, this asks the user and saves
 * first.
 */
export function requestQuit(): void {
  if (isUpdateInstallInProgress()) return
  if (quitAuthorized) void finalizeQuitAndExit()
  else void requestShutdown('quit')
}

let hasReceivedSignal = false

/**
 * Called when the process receives a signal to end, for example from Ctrl+C.
 *
 * - The first signal asks the program to quit. The program continues if the user cancels or something can't be saved.
 * - Signals that arrive while this request is running are ignored. One Ctrl+C may send two signals, from the terminal
 *   and from the process that has started this one.
 * - A later signal saves what can be saved, and always ends the program.
 */
export function quitOnSignal(): void {
  if (hasReceivedSignal && activeRequest === null) void saveAndForceQuit()
  else requestQuit()
  hasReceivedSignal = true
}

async function saveAndForceQuit(): Promise<void> {
  await savePendingEdits(getWindowOrFocused(null))
  await finalizeQuitAndExit()
}

async function runShutdown(action: ShutdownAction, sourceWindow: ShellWindow | null): Promise<void> {
  const window = getWindowOrFocused(sourceWindow)
  if (!(await confirmInterruption(action, window))) return

  const shouldDisable = window?.isEnabled === true
  if (shouldDisable) window.setEnabled(false)
  try {
    if (!(await savePendingEdits(window))) {
      log.warn('Shutdown cancelled because local edits could not be saved', { action })
      return
    }
    if (action === 'quit') {
      quitAuthorized = true
      requestQuit()
    } else {
      await lockAndHide(window)
    }
  } finally {
    if (shouldDisable && !quitAuthorized && !window.isDestroyed) window.setEnabled(true)
  }
}

function getWindowOrFocused(sourceWindow: ShellWindow | null): ShellWindow | null {
  if (sourceWindow && !sourceWindow.isDestroyed) return sourceWindow
  return desktop().focusedWindow ?? [...desktop().windows][0] ?? null
}

async function confirmInterruption(action: ShutdownAction, window: ShellWindow | null): Promise<boolean> {
  const warnings = describeRunningWork()
  if (warnings.length === 0) return true

  const texts = DIALOG_TEXTS[action]
  const chosen = await desktop().dialogs.messageBox(window?.isVisible ? window : null, {
    message: texts.message,
    detail: [...warnings, texts.consequence].join(' '),
    buttons: ['Cancel', texts.confirm],
    defaultButton: 0,
    cancelButton: 0,
  })
  return chosen === 1
}

function describeRunningWork(): string[] {
  const activeJobCount = getAnalysisManager()?.getActiveJobCount() ?? 0
  const warnings: string[] = []
  if (activeJobCount > 0) warnings.push('Orvale is still analyzing entries.')
  if (getReflectionTurnManager().hasActiveTurns()) warnings.push('Orvale is still writing a chat reply.')
  if (getSynthesisManager()?.getIsGenerating()) warnings.push('Orvale is still generating a chapter.')
  return warnings
}

async function lockAndHide(window: ShellWindow | null): Promise<void> {
  // Minimise the window, because our desktop layer can't hide it.
  const hide = async () => {
    if (window && !window.isDestroyed) await window.setState('minimized')
  }
  const steps = [stopBackgroundWork, lockDatabase, clearDEK, recomputeAppState, hide]
  await runCleanupSteps(log, 'Error while locking the journal', steps)
}
