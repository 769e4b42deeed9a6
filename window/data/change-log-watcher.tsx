/** Will refresh what the window shows when the main process has changed it. */
export function ChangeLogWatcherMount() {
  return null
}
