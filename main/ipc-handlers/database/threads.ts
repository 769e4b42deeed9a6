/** Will answer "db:threads:"; until then a window's request is refused by name. */
export function registerThreadsHandlers(): void {}
