/**
 * Constants of the encryption. Never change them, even if the program gets another name. Otherwise, stored journals,
 * keys and synced fields could no longer be decrypted.
 */

/** The first element of the associated data, which binds each encrypted text to its user and its purpose. */
export const PRODUCT_LABEL = 'orvale'

/**
 * What an encrypted text is for. It can only be decrypted for the same purpose. Never change these labels, because all
 * devices use them. The label of synced fields must have exactly four ASCII characters.
 */
export const PURPOSE_LABELS = {
  password: 'password-key',
  recovery: 'recovery-key',
  syncField: 'sync',
} as const

/** Names of the keys that are derived from the data-encryption key. libsodium requires exactly eight bytes. */
export const DATABASE_KEY_CONTEXT = 'ovdbfile'
export const ATTACHMENT_KEY_CONTEXT = 'ovimages'
export const DATABASE_SUBKEY_ID = 1
export const ATTACHMENT_SUBKEY_ID = 1

/**
 * The work (in passes) and the memory (in bytes) that it takes to derive a key from a password. With other values, the
 * same password would give another key, and all users would be locked out.
 */
export const OPSLIMIT_MODERATE = 3
export const MEMLIMIT_MODERATE = 256 * 1024 * 1024

/**
 * The UUID namespace for the ids of chapters. All devices use it, and so calculate the same id for a month's chapter.
 */
export const SYNTHESIS_NAMESPACE = '4469f1ac-9fca-47c1-84b9-c7d062fa632d'
