/** Will answer "attachments:"; until then a window's request is refused by name. */
export function registerAttachmentHandlers(): void {}
