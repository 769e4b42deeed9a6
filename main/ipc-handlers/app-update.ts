/** Will answer "app-update:"; until then a window's request is refused by name. */
export function registerAppUpdateHandlers(): void {}
