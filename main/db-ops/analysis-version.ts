/** Stamped on every completed analysis. One with a lower version counts as outdated, and the user may have it redone. */
export const CURRENT_ENTRY_ANALYSIS_VERSION = 7
