/**
 * Values that are sealed into what people have written. Changing one of them makes stored journals, key rows or
 * synced fields unreadable for good, so none may ever change, whatever the program is called by then.
 */

/** Opens the associated data of every record envelope. */
export const PRODUCT_LABEL = 'orvale'

/**
 * What a record envelope was made for. A wrapped key never opens as one of another purpose. The label of synced
 * fields is exactly four ASCII characters long, as every device expects it.
 */
export const PURPOSE_LABELS = {
  password: 'password-key',
  recovery: 'recovery-key',
  syncField: 'sync',
} as const

/** Name the subkeys that are derived from the data-encryption key. libsodium wants exactly eight bytes. */
export const DATABASE_KEY_CONTEXT = 'ovdbfile'
export const ATTACHMENT_KEY_CONTEXT = 'ovimages'
export const DATABASE_SUBKEY_ID = 1
export const ATTACHMENT_SUBKEY_ID = 1

/** What a password costs to try. Changing it locks everyone out, since wrapped keys don't tell their cost. */
export const OPSLIMIT_MODERATE = 3
export const MEMLIMIT_MODERATE = 256 * 1024 * 1024

/** Chapter ids are name-based in this namespace, so that all devices give a month's chapter the same id. */
export const SYNTHESIS_NAMESPACE = '4469f1ac-9fca-47c1-84b9-c7d062fa632d'
