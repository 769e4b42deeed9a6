/** Will run, once for each journal file, the repairs of its data that need program code. Never fails the unlock. */
export async function runPendingLocalBackfills(_userId: string): Promise<void> {}
