/** Will answer "synthesis:"; until then a window's request is refused by name. */
export function registerSynthesisHandlers(): void {}
