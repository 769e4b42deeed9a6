import Sqlite from 'better-sqlite3-multiple-ciphers'

/** An open SQLite connection. Other modules import this type, and never the database library itself. */
export type Connection = Sqlite.Database

/**
 * Opens an encrypted database, or creates it if the file doesn't exist. Throws if the key is wrong.
 *
 * `dbKeyHex` consists of 64 hexadecimal characters. SQLite uses them as a passphrase, not as a raw key. With a raw key,
 * it could not open existing journals.
 */
export function openEncryptedDatabase(dbPath: string, dbKeyHex: string, options: Sqlite.Options = {}): Connection {
  if (!/^[0-9a-f]{64}$/.test(dbKeyHex)) throw new Error('Invalid database key')
  const connection = new Sqlite(dbPath, options)
  try {
    connection.pragma("cipher = 'chacha20'")
    connection.pragma(`key = '${dbKeyHex}'`)
    // Keep temporary data in memory. For a large sort or a nested transaction, SQLite would write text from the journal
    // into a temporary file that isn't encrypted.
    connection.pragma('temp_store = memory')
    connection.pragma('foreign_keys = on')
    connection.pragma(options.readonly ? 'query_only = on' : 'journal_mode = wal')
    // Write each change to the disk at once. The library's default for this journal mode can lose the last changes in a
    // power cut.
    connection.pragma('synchronous = full')
    // Copy the write-ahead log into the database after 300 pages, which is earlier than by default. The write that
    // reaches this limit has to wait for the copy, so each copy should be short.
    connection.pragma('wal_autocheckpoint = 300')
    // SQLite only notices a wrong key when it reads from the file. So read something.
    connection.pragma('user_version')
    return connection
  } catch (error) {
    try {
      connection.close()
    } catch {
      // Throw the first error instead, because it explains what went wrong.
    }
    throw error
  }
}
