/** Will answer "db:reflectionPersonas:"; until then a window's request is refused by name. */
export function registerReflectionPersonasHandlers(): void {}
