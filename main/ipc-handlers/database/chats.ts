/** Will answer "db:chats:"; until then a window's request is refused by name. */
export function registerChatsHandlers(): void {}
