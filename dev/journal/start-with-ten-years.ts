import { copyFileSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Application } from '#e2e/application.ts'
import { openNewJournal, PASSWORD } from '#e2e/new-journal.ts'
import { unwrapDEKWithPassword } from '#main/crypto/password-wrapper.ts'
import { openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { getAttachmentsDir } from '#main/paths.ts'
import { decryptAttachmentBytes, encryptAttachmentBytes } from '#services/attachments/envelope.ts'
import { deriveDatabaseKeyHex } from '#services/crypto/keys.ts'
import { testDatabaseKeyHex, testDek } from '../test-user.ts'
import { createImageFiles } from './images.ts'
import { ensureTenYearJournalFile, openTenYearJournal } from './ten-year-journal.ts'

/** Starts the application with the ten-year journal. `PASSWORD` unlocks this journal. */
export async function startWithTenYearJournal(orvale: Application): Promise<void> {
  await orvale.start()
  await openNewJournal(orvale.page)
  await orvale.page.locator('.bn-editor').waitFor()
  await orvale.quit()
  await replaceJournal(orvale.home, PASSWORD)
  await orvale.start()
}

/**
 * Replaces the journal in a home folder with the ten-year journal. The password stays the same. The program must not be
 * running.
 */
async function replaceJournal(home: string, password: string): Promise<void> {
  const userData = join(home, '.config/orvale-local-dev')
  const user = JSON.parse(readFileSync(join(userData, 'user-cache.json'), 'utf8'))
  const dek = await unwrapDEKWithPassword(password, user)

  const path = join(userData, 'data/app.data')
  for (const suffix of ['', '-wal', '-shm']) rmSync(path + suffix, { force: true })
  copyFileSync(ensureTenYearJournalFile(), path)
  const connection = openEncryptedDatabase(path, testDatabaseKeyHex())
  connection.pragma('journal_mode = delete') // the key can't be changed in write-ahead logging mode
  connection.pragma(`rekey = '${deriveDatabaseKeyHex(dek)}'`)
  connection.close()

  await replaceWithSampleImages(join(userData, 'data/attachments'), dek)
}

/** Replaces all images in a folder with the images of the ten-year journal, encrypted with `dek`. */
async function replaceWithSampleImages(folder: string, dek: Buffer): Promise<void> {
  const reencrypt = (image: Buffer) => encryptAttachmentBytes(decryptAttachmentBytes(image, testDek()), dek)
  rmSync(folder, { recursive: true, force: true })
  const close = openTenYearJournal()
  try {
    await createImageFiles(reencrypt)
    renameSync(getAttachmentsDir(), folder)
  } finally {
    close()
  }
}
