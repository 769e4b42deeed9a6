/** Will answer "analysis:"; until then a window's request is refused by name. */
export function registerAnalysisHandlers(): void {}
