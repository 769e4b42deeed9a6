/** Will answer "shell:", "window:", "spellcheck:", "app:request-quit" and "reflection:show-context-menu"; until then a window's request is refused by name. */
export function registerShellHandlers(): void {}
