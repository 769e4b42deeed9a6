/**
 * Migrates a database to version 12, and begins another migration that never ends. In the middle of it, this program
 * sends a message to the test and waits to be killed.
 */

import { MIGRATIONS } from '#db/migrations/all.ts'
import { runMigrations } from './migrate.ts'
import { openEncryptedDatabase } from './open-encrypted-database.ts'

const [path = '', key = ''] = process.argv.slice(2)
const connection = openEncryptedDatabase(path, key)
connection.function('wait_to_be_killed', () => {
  process.send?.('in the middle')
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0)
})
const endlessMigration = {
  version: 13,
  tag: '0012_endless',
  statements: ['create table half_done (id text)', 'insert into half_done values (wait_to_be_killed())'],
}
runMigrations(connection, [...MIGRATIONS.slice(0, 12), endlessMigration])
