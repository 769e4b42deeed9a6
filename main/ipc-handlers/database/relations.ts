/** Will answer "db:relations:"; until then a window's request is refused by name. */
export function registerRelationsHandlers(): void {}
