/** Will answer "db:chatMessages:"; until then a window's request is refused by name. */
export function registerChatMessagesHandlers(): void {}
