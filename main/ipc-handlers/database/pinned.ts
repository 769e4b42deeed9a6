/** Will answer "db:pinned:"; until then a window's request is refused by name. */
export function registerPinnedHandlers(): void {}
