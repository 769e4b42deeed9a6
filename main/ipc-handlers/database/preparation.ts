/** Will answer "db:init" and "db:isInitialized"; until then a window's request is refused by name. */
export function registerDatabaseHandlers(): void {}
