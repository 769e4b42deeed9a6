/** Will answer "crypto:"; until then a window's request is refused by name. */
export function registerCryptoHandlers(): void {}
