/** Will answer "db:moments:"; until then a window's request is refused by name. */
export function registerMomentsHandlers(): void {}
