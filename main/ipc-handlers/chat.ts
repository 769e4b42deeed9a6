/** Will answer "chat:"; until then a window's request is refused by name. */
export function registerChatHandlers(): void {}
