import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { inflateRawSync } from 'node:zlib'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { TEST_USER_ID, testDek } from '#dev/test-user.ts'
import { encryptAttachmentBytes } from '#services/attachments/envelope.ts'
import { createAttachmentUrl } from '#shared/attachments.ts'
import type { SaveDialog } from '#shell/save-dialog.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { getDatabase } from '../db/connection.ts'
import { getAttachmentPath, getAttachmentsDir } from '../paths.ts'
import { exportJournalMarkdownArchive } from './markdown-export.ts'

// Replaces the dialog in which the user chooses where to save the archive.
const saveFile = vi.fn<(window: null, dialog: SaveDialog) => Promise<string | null>>()
vi.mock('../desktop.ts', () => ({ desktop: () => ({ dialogs: { saveFile } }) }))

useTestJournal()

const IMAGE_ID = '10000000-0000-4000-8000-000000000000'
const MISSING_IMAGE_ID = '20000000-0000-4000-8000-000000000000'
let folder = ''
let archivePath = ''

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvale-export-test-'))
  archivePath = join(folder, 'journal.zip')
  saveFile.mockReset().mockResolvedValue(archivePath)
  onTestFinished(() => rmSync(folder, { recursive: true }))
})

const paragraph = (text: string, children: object[] = []) => ({
  type: 'paragraph',
  content: [{ type: 'text', text, styles: {} }],
  children,
})
const image = (url: string, name: string) => ({ type: 'image', props: { url, name, showPreview: true } })
const addDay = (entry_date: string, ...blocks: object[]) =>
  addRow('entries', { entry_date, content: JSON.stringify(blocks) })

function addImage(id: string, entry_id: string) {
  const metadata = JSON.stringify({ originalName: 'x', mimeType: 'image/jpeg', width: 1, height: 1, bytes: 5 })
  addRow('entry_attachments', { id, entry_id, storage_key: id, metadata })
  mkdirSync(getAttachmentsDir(), { recursive: true })
  writeFileSync(getAttachmentPath(id), encryptAttachmentBytes(Buffer.from('photo'), testDek()))
}

const runExport = () => exportJournalMarkdownArchive(TEST_USER_ID, null)
const getExportedFileNames = () => [...readArchive().keys()]
const readExportedFile = (name: string) => readArchive().get(name)

/**
 * Unpacks the archive and returns the contents of its files by name. Finds the files through the directory at the end
 * of the archive, as other programs do.
 */
function readArchive(): Map<string, string> {
  const zip = readFileSync(archivePath)
  const files = new Map<string, string>()
  let entry = zip.readUInt32LE(zip.length - 6)
  while (zip.readUInt32LE(entry) === 0x02014b50) {
    const [nameLength, extraLength] = [zip.readUInt16LE(entry + 28), zip.readUInt16LE(entry + 30)]
    const header = zip.readUInt32LE(entry + 42)
    const start = header + 30 + zip.readUInt16LE(header + 26) + zip.readUInt16LE(header + 28)
    const bytes = inflateRawSync(zip.subarray(start, start + zip.readUInt32LE(entry + 20)))
    files.set(zip.toString('utf8', entry + 46, entry + 46 + nameLength), bytes.toString())
    entry += 46 + nameLength + extraLength
  }
  return files
}

test('exports an image of two days only once, and writes the name of an image whose file is missing', async () => {
  const photo = createAttachmentUrl(IMAGE_ID)
  addDay('2024-03-07', paragraph('Again', [image(photo, 'sea')]), image(createAttachmentUrl(MISSING_IMAGE_ID), 'cat'))
  const entryId = addDay(
    '2024-03-05',
    paragraph('The sea'),
    image(photo, 'sea'),
    image('https://example.org/a.png', ''),
  )
  for (const id of [IMAGE_ID, MISSING_IMAGE_ID]) addImage(id, entryId)
  rmSync(getAttachmentPath(MISSING_IMAGE_ID))

  expect(await runExport()).toEqual({
    canceled: false,
    archivePath,
    fileName: 'journal.zip',
    exportedCount: 2,
    skippedDates: [],
    missingAttachmentIds: [MISSING_IMAGE_ID],
  })
  expect(getExportedFileNames()).toEqual(['2024-03-05.md', '2024-03-07.md', `attachments/${IMAGE_ID}.jpg`])
  expect(readExportedFile(`attachments/${IMAGE_ID}.jpg`)).toBe('photo')
  expect(readExportedFile('2024-03-05.md')).toMatch(
    /^The sea\n\n!\[sea\]\(attachments\/1.*\.jpg\)\n\n.*Image unavailable/,
  )
  expect(readExportedFile('2024-03-07.md')).toContain(`attachments/${IMAGE_ID}.jpg`)
  expect(readExportedFile('2024-03-07.md')).toContain('Image unavailable: cat')
})

test('exports the text below an image, even if the image is missing', async () => {
  const photo = { ...image(createAttachmentUrl(IMAGE_ID), 'sea'), children: [paragraph('Waves')] }
  const gone = { ...image(createAttachmentUrl(MISSING_IMAGE_ID), 'cat'), children: [paragraph('She slept'), photo] }
  gone.props = Object.assign(gone.props, { caption: 'Our cat' })
  addImage(IMAGE_ID, addDay('2024-03-05', gone))
  await runExport()
  expect(getExportedFileNames()).toEqual(['2024-03-05.md', `attachments/${IMAGE_ID}.jpg`])
  expect(readExportedFile('2024-03-05.md')).toMatch(
    /Image unavailable: cat.*Our cat.*She slept.*\(attachments\/1.*\.jpg\).*Waves/s,
  )
})

test('skips days that can not be read and returns their dates, and saves no archive without any readable day', async () => {
  for (const [entry_date, content] of [
    ['2024-03-05', 'My secret'],
    ['2024-03-06', '{}'],
  ]) {
    addRow('entries', { entry_date, content })
  }
  const emptyResult = { canceled: false, archivePath: '', exportedCount: 0, skippedDates: ['2024-03-05', '2024-03-06'] }
  expect(await runExport()).toMatchObject(emptyResult)
  expect(saveFile).not.toHaveBeenCalled()

  addDay('2024-03-07', paragraph('Readable'))
  addDay('2024-03-08', { type: 'heading' })
  expect(await runExport()).toMatchObject({ exportedCount: 2, skippedDates: emptyResult.skippedDates })
  expect(getExportedFileNames()).toEqual(['2024-03-07.md', '2024-03-08.md'])
})

test('exports an image even if it is deleted while the user chooses where to save the archive', async () => {
  addImage(IMAGE_ID, addDay('2024-03-05', image(createAttachmentUrl(IMAGE_ID), 'sea')))
  saveFile.mockImplementation(async () => {
    getDatabase().exec("update entry_attachments set deleted_at = 'now'")
    return archivePath
  })
  await runExport()
  expect(readExportedFile(`attachments/${IMAGE_ID}.jpg`)).toBe('photo')
})

test.each([
  ['the file of an image disappears', () => rmSync(getAttachmentPath(IMAGE_ID)), 'could not be opened'],
  ['the journal is locked', clearDEK, 'not unlocked'],
])('keeps the previous archive if %s before the new one is written', async (_case, causeFailure, error) => {
  addImage(IMAGE_ID, addDay('2024-03-05', image(createAttachmentUrl(IMAGE_ID), 'sea')))
  writeFileSync(archivePath, 'previous archive')
  saveFile.mockImplementation(async () => {
    causeFailure()
    return archivePath
  })
  await expect(runExport()).rejects.toThrow(error)
  expect(readdirSync(folder)).toEqual(['journal.zip'])
  expect(readFileSync(archivePath, 'utf8')).toBe('previous archive')
})

test('fails if the journal is locked during the conversion, instead of leaving out its images', async () => {
  addImage(IMAGE_ID, addDay('2024-03-05', image(createAttachmentUrl(IMAGE_ID), 'sea')))
  const exported = runExport()
  clearDEK()
  await expect(exported).rejects.toThrow('Not authenticated')
})

test('writes nothing if the user cancels the dialog', async () => {
  addDay('2024-03-05', paragraph('Words'))
  saveFile.mockResolvedValue(null)
  expect(await runExport()).toEqual({ canceled: true })
  expect(saveFile.mock.calls[0]?.[1].path).toMatch(/orvale-export-\d{4}-\d\d-\d\d\.zip$/)
  expect(readdirSync(folder)).toEqual([])
})

test('deletes an incomplete archive if the program quits during the export', async () => {
  const program = `
    import { readdirSync } from 'node:fs'
    import { writeArchiveAtomically } from '${join(import.meta.dirname, 'write-archive.ts')}'
    function* days() {
      for (let day = 0; ; day++) yield { name: day + '.md', open: async () => Buffer.alloc(100_000) }
    }
    void writeArchiveAtomically('${archivePath}', days())
    setInterval(() => readdirSync('${folder}').length > 0 && process.exit(7), 5)`
  const exportingProcess = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', program], {
    stdio: 'inherit',
  })
  expect(await once(exportingProcess, 'exit')).toEqual([7, null])
  expect(readdirSync(folder)).toEqual([])
})
