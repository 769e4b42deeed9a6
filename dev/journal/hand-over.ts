import { copyFileSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Application } from '#e2e/application.ts'
import { openNewJournal, PASSWORD } from '#e2e/new-journal.ts'
import { unwrapWithPassword } from '#main/crypto/password-wrapper.ts'
import { openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { getAttachmentsDir } from '#main/paths.ts'
import { decryptAttachmentBytes, encryptAttachmentBytes } from '#services/attachments/envelope.ts'
import { deriveDatabaseKeyHex } from '#services/crypto/keys.ts'
import { testDatabaseKeyHex, testDek } from '../test-user.ts'
import { placePictures } from './pictures.ts'
import { openTenYearJournal, tenYearJournal } from './ten-years.ts'

/** Starts the application with the ten-year journal in it, which `PASSWORD` unlocks. */
export async function startWithTenYears(orvale: Application): Promise<void> {
  await orvale.start()
  await openNewJournal(orvale.page)
  await orvale.page.locator('.bn-editor').waitFor()
  await orvale.quit()
  await handOverTenYears(orvale.home, PASSWORD)
  await orvale.start()
}

/**
 * Puts the ten-year journal in the place of the one that somebody has begun in a home folder. The program must not run
 * meanwhile; the same password opens the journal afterwards.
 */
async function handOverTenYears(home: string, password: string): Promise<void> {
  const userData = join(home, '.config/orvale-local-dev')
  const user = JSON.parse(readFileSync(join(userData, 'user-cache.json'), 'utf8'))
  const dek = await unwrapWithPassword(password, user)

  const path = join(userData, 'data/app.data')
  for (const suffix of ['', '-wal', '-shm']) rmSync(path + suffix, { force: true })
  copyFileSync(tenYearJournal(), path)
  const connection = openEncryptedDatabase(path, testDatabaseKeyHex())
  connection.pragma('journal_mode = delete') // a file with a log can't change its key
  connection.pragma(`rekey = '${deriveDatabaseKeyHex(dek)}'`)
  connection.close()

  await handOverPictures(join(userData, 'data/attachments'), dek)
}

async function handOverPictures(folder: string, dek: Buffer): Promise<void> {
  rmSync(folder, { recursive: true, force: true })
  const close = openTenYearJournal()
  try {
    await placePictures((picture) => encryptAttachmentBytes(decryptAttachmentBytes(picture, testDek()), dek))
    renameSync(getAttachmentsDir(), folder)
  } finally {
    close()
  }
}
