/** Will answer "db:entries:"; until then a window's request is refused by name. */
export function registerEntriesHandlers(): void {}
