/** Will answer "db:settings:"; until then a window's request is refused by name. */
export function registerSettingsHandlers(): void {}
