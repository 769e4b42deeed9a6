/** Will answer "db:entryAnalysis:"; until then a window's request is refused by name. */
export function registerEntryAnalysisHandlers(): void {}
