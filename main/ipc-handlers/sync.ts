/** Will answer "sync:"; until then a window's request is refused by name. */
export function registerSyncManagerHandlers(): void {}
