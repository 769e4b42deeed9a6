// What the application needs of the platform's update service. There is no update feed yet, so the service that exists
// finds nothing; one that knows a feed takes its place in `createUpdateService`.

export interface Release {
  version: string
  /** The checksums are those that the feed gives, in its order. */
  files: { sha512: string }[]
}

export interface DownloadedRelease extends Release {
  /** Path of the installer. */
  downloadedFile: string
}

/** Downloads and installs only when told to. */
export interface UpdateService {
  /** The newest release, or null when this is it. */
  check(): Promise<Release | null>
  /** Downloads the release that `check` found. Rejects when that fails. */
  download(): Promise<DownloadedRelease>
  /** Ends the program and installs what was downloaded. */
  quitAndInstall(options: { silent: boolean; relaunch: boolean }): void
  /** Faults outside a call, such as an installer that fails while the program still runs. */
  onError(listener: (error: Error) => void): void
}

/** Where the service writes what it does. */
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
