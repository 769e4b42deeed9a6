/** Will answer "db:changeMoments:"; until then a window's request is refused by name. */
export function registerChangeMomentsHandlers(): void {}
