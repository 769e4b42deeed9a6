/** Will answer "db:entryReflections:"; until then a window's request is refused by name. */
export function registerEntryReflectionsHandlers(): void {}
