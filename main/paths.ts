/**
 * The paths of the program's files and folders. These functions don't create anything: the code that writes a file also
 * creates its folder.
 */

import { homedir } from 'node:os'
import { join, posix, win32 } from 'node:path'
import { isDev } from '#config/environment.ts'
import { attachmentPath } from '#services/attachments/envelope-files.ts'

/**
 * Returns the folder of the journal and of everything that belongs to it. "Delete all data" deletes this whole folder.
 */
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
/** In earlier versions, this file contained the words that the user had added to the dictionary. */
export const getOwnWordsPath = () => join(getAppDataPath(), 'own-words.txt')
export const getDatabaseRecoveryMarkerPath = () => join(getAppDataPath(), 'database-recovery.json')

export const getDbDir = () => join(getAppDataPath(), 'data')
export const getDbPath = () => join(getDbDir(), 'app.data')
export const getAttachmentsDir = () => join(getDbDir(), 'attachments')
export const getAttachmentPath = (attachmentId: string) => attachmentPath(getAttachmentsDir(), attachmentId)

/**
 * Returns the folder for the browser's profile, the instance lock and the logs. It is not inside the journal's folder,
 * because "Delete all data" deletes that folder while the browser is running, and the program still needs these files
 * afterwards.
 */
export const getWindowDataPath = () => resolveDataFolder('orvale-window', homedir(), process.platform, isDev)
export const getBrowserProfileDir = () => join(getWindowDataPath(), 'browser')
export const getLogsDir = () => join(getWindowDataPath(), 'logs')
