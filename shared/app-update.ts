export interface AppUpdateState {
  status: 'idle' | 'available' | 'downloading' | 'ready' | 'installing'
  /** Null while there is no update. */
  version: string | null
  /** The journal stays closed until it is installed. */
  mandatory: boolean
  error?: string
  /** Set while an update that was downloaded earlier is installed at the start. */
  atLaunch?: true
}
