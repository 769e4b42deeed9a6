export interface AppUpdateState {
  status: 'idle' | 'available' | 'downloading' | 'ready' | 'installing'
  /** Null while there is no update. */
  version: string | null
  /** If true, the journal can't be opened until the update is installed. */
  mandatory: boolean
  error?: string
  /** True while the program starts and installs an update that it has downloaded earlier. */
  atLaunch?: true
}
