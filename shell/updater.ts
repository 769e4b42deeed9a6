// The interface of the platform's update service. There is no update feed yet, so the current service never finds a
// release. A service that reads a feed can replace it in `createUpdateService`.

export interface Release {
  version: string
  /** The files with their checksums, in the order in which the update feed lists them. */
  files: { sha512: string }[]
}

export interface DownloadedRelease extends Release {
  /** Path of the installer. */
  downloadedFile: string
}

/** Downloads and installs nothing on its own. */
export interface UpdateService {
  /** Returns the newest release, or null if the program is already up to date. */
  check(): Promise<Release | null>
  /** Downloads the release that `check` found. Rejects when that fails. */
  download(): Promise<DownloadedRelease>
  quitAndInstall(options: { silent: boolean; relaunch: boolean }): void
  /**
   * Adds a listener for errors that none of the methods above can report. For example, an installer can fail after
   * `quitAndInstall` has returned, while the program is still running.
   */
  onError(listener: (error: Error) => void): void
}

export type UpdateLog = Record<'info' | 'warn' | 'error', (message: string) => void>

export function createUpdateService(_log: UpdateLog): UpdateService {
  return {
    check: async () => null,
    download: async () => {
      throw new Error('No release was found to download')
    },
    quitAndInstall: () => {
      throw new Error('No release was downloaded')
    },
    onError: () => {},
  }
}
