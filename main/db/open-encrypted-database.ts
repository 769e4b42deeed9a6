import Sqlite from 'better-sqlite3-multiple-ciphers'

/** An open SQLite connection. Everything else of the binding stays behind this module. */
export type Connection = Sqlite.Database

/**
 * Opens or creates an encrypted file, or throws, at the latest when the first page turns out not to open with the key.
 * The key's 64 hexadecimal characters are the passphrase itself, not the raw key they could also spell: that would be
 * another file.
 */
export function openEncryptedDatabase(path: string, keyHex: string, options: Sqlite.Options = {}): Connection {
  if (!/^[0-9a-f]{64}$/.test(keyHex)) throw new Error('Invalid database key')
  const connection = new Sqlite(path, options)
  try {
    connection.pragma("cipher = 'chacha20'")
    connection.pragma(`key = '${keyHex}'`)
    // A large sort or a nested transaction would otherwise spill journal text into an unencrypted temporary file.
    connection.pragma('temp_store = memory')
    connection.pragma('foreign_keys = on')
    connection.pragma(options.readonly ? 'query_only = on' : 'journal_mode = wal')
    // In this mode SQLite would otherwise let a power cut take the last saves.
    connection.pragma('synchronous = full')
    // The log is copied into the file a little at a time, since whoever writes the last of it has to wait for that.
    connection.pragma('wal_autocheckpoint = 300')
    connection.pragma('user_version')
    return connection
  } catch (error) {
    try {
      connection.close()
    } catch {
      // The first error is the one that explains.
    }
    throw error
  }
}
