/** Where the program keeps its files. Nothing here checks or creates them: every writer makes the folders it needs. */

import { homedir } from 'node:os'
import { join, posix, win32 } from 'node:path'
import { isDev } from '#config/environment.ts'
import { attachmentPath } from '#services/attachments/envelope-files.ts'

/** The journal and all that belongs to it. "Delete all data" removes this folder whole. */
export function resolveAppDataPath(home: string, platform: string, development: boolean): string {
  return resolveDataFolder('orvale', home, platform, development)
}

function resolveDataFolder(name: string, home: string, platform: string, development: boolean): string {
  const folder = development ? `${name}-local-dev` : name
  if (platform === 'win32') return win32.join(home, 'AppData', 'Local', folder)
  if (platform === 'darwin') return posix.join(home, 'Library', 'Application Support', folder)
  return posix.join(home, '.config', folder)
}

export const getAppDataPath = () => resolveAppDataPath(homedir(), process.platform, isDev)
export const getUserCachePath = () => join(getAppDataPath(), 'user-cache.json')
export const getOnboardingCachePath = () => join(getAppDataPath(), 'onboarding-cache.json')
export const getRememberedCredentialPath = () => join(getAppDataPath(), 'remembered-credential.bin')
/** Words that the user taught the spelling checker come from the journal, so they go when it goes. */
export const getOwnWordsPath = () => join(getAppDataPath(), 'own-words.txt')
export const getDatabaseRecoveryMarkerPath = () => join(getAppDataPath(), 'database-recovery.json')

export const getDbDir = () => join(getAppDataPath(), 'data')
export const getDbPath = () => join(getDbDir(), 'app.data')
export const getAttachmentsDir = () => join(getDbDir(), 'attachments')
export const getAttachmentPath = (attachmentId: string) => attachmentPath(getAttachmentsDir(), attachmentId)

/**
 * What belongs to the running window and not to a journal lies beside the journal: "delete all data" happens while the
 * browser runs, and must not take the new sign-in, the instance lock or the logs with it.
 */
export const getWindowDataPath = () => resolveDataFolder('orvale-window', homedir(), process.platform, isDev)
export const getBrowserProfileDir = () => join(getWindowDataPath(), 'browser')
export const getLogsDir = () => join(getWindowDataPath(), 'logs')
