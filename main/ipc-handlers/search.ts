/** Will answer "search:"; until then a window's request is refused by name. */
export function registerSearchHandlers(): void {}
