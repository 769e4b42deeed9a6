/** Will answer "app-state:", "onboarding:" and "user-cache:exists"; until then a window's request is refused by name. */
export function registerAppStateHandlers(): void {}
