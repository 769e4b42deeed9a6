/** What a thread is. Every request that creates threads or ties moments to them carries this text. */
export const THREAD_IDENTITY_GUIDANCE = ''
