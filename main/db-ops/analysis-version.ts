/**
 * The version of the analysis, stored with each completed analysis. An analysis with a lower version is outdated, and
 * the user can have it done again.
 */
export const CURRENT_ENTRY_ANALYSIS_VERSION = 7
