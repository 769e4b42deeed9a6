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

// There is no desktop here to ask with.
const saveFile = vi.fn<(window: null, dialog: SaveDialog) => Promise<string | null>>()
vi.mock('../desktop.ts', () => ({ desktop: () => ({ dialogs: { saveFile } }) }))

useTestJournal()

const PHOTO = '10000000-0000-4000-8000-000000000000'
const GONE = '20000000-0000-4000-8000-000000000000'
let folder = ''
let archive = ''

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvale-export-test-'))
  archive = join(folder, 'journal.zip')
  saveFile.mockReset().mockResolvedValue(archive)
  onTestFinished(() => rmSync(folder, { recursive: true }))
})

const text = (words: string, children: object[] = []) => ({
  type: 'paragraph',
  content: [{ type: 'text', text: words, styles: {} }],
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
const members = () => [...readArchive().keys()]
const read = (member: string) => readArchive().get(member)

/** Goes by the directory at the end, as every program does that opens such a file. */
function readArchive(): Map<string, string> {
  const zip = readFileSync(archive)
  const found = new Map<string, string>()
  let entry = zip.readUInt32LE(zip.length - 6)
  while (zip.readUInt32LE(entry) === 0x02014b50) {
    const [nameLength, extraLength] = [zip.readUInt16LE(entry + 28), zip.readUInt16LE(entry + 30)]
    const header = zip.readUInt32LE(entry + 42)
    const start = header + 30 + zip.readUInt16LE(header + 26) + zip.readUInt16LE(header + 28)
    const bytes = inflateRawSync(zip.subarray(start, start + zip.readUInt32LE(entry + 20)))
    found.set(zip.toString('utf8', entry + 46, entry + 46 + nameLength), bytes.toString())
    entry += 46 + nameLength + extraLength
  }
  return found
}

test('an image that two days show is there once, and one whose file is gone leaves its name', async () => {
  const photo = createAttachmentUrl(PHOTO)
  addDay('2024-03-07', text('Again', [image(photo, 'sea')]), image(createAttachmentUrl(GONE), 'cat'))
  const first = addDay('2024-03-05', text('The sea'), image(photo, 'sea'), image('https://example.org/a.png', ''))
  for (const id of [PHOTO, GONE]) addImage(id, first)
  rmSync(getAttachmentPath(GONE))

  expect(await runExport()).toEqual({
    canceled: false,
    archivePath: archive,
    fileName: 'journal.zip',
    exportedCount: 2,
    skippedDates: [],
    missingAttachmentIds: [GONE],
  })
  expect(members()).toEqual(['2024-03-05.md', '2024-03-07.md', `attachments/${PHOTO}.jpg`])
  expect(read(`attachments/${PHOTO}.jpg`)).toBe('photo')
  expect(read('2024-03-05.md')).toMatch(/^The sea\n\n!\[sea\]\(attachments\/1.*\.jpg\)\n\n.*Image unavailable/)
  expect(read('2024-03-07.md')).toContain(`attachments/${PHOTO}.jpg`)
  expect(read('2024-03-07.md')).toContain('Image unavailable: cat')
})

test('what is written under an image is exported with it, also when the image is gone', async () => {
  const photo = { ...image(createAttachmentUrl(PHOTO), 'sea'), children: [text('Waves')] }
  const gone = { ...image(createAttachmentUrl(GONE), 'cat'), children: [text('She slept'), photo] }
  gone.props = Object.assign(gone.props, { caption: 'Our cat' })
  addImage(PHOTO, addDay('2024-03-05', gone))
  await runExport()
  expect(members()).toEqual(['2024-03-05.md', `attachments/${PHOTO}.jpg`])
  expect(read('2024-03-05.md')).toMatch(/Image unavailable: cat.*Our cat.*She slept.*\(attachments\/1.*\.jpg\).*Waves/s)
})

test('a day that can not be read is left out and named; without any other there is nothing to save', async () => {
  for (const [entry_date, content] of [
    ['2024-03-05', 'My secret'],
    ['2024-03-06', '{}'],
  ]) {
    addRow('entries', { entry_date, content })
  }
  const nothing = { canceled: false, archivePath: '', exportedCount: 0, skippedDates: ['2024-03-05', '2024-03-06'] }
  expect(await runExport()).toMatchObject(nothing)
  expect(saveFile).not.toHaveBeenCalled()

  addDay('2024-03-07', text('Readable'))
  addDay('2024-03-08', { type: 'heading' })
  expect(await runExport()).toMatchObject({ exportedCount: 2, skippedDates: nothing.skippedDates })
  expect(members()).toEqual(['2024-03-07.md', '2024-03-08.md'])
})

test('an image that is deleted while the user chooses a place is exported all the same', async () => {
  addImage(PHOTO, addDay('2024-03-05', image(createAttachmentUrl(PHOTO), 'sea')))
  saveFile.mockImplementation(async () => {
    getDatabase().exec("update entry_attachments set deleted_at = 'now'")
    return archive
  })
  await runExport()
  expect(read(`attachments/${PHOTO}.jpg`)).toBe('photo')
})

test.each([
  ['an image is gone by then', () => rmSync(getAttachmentPath(PHOTO)), 'could not be opened'],
  ['the journal is locked by then', clearDEK, 'not unlocked'],
])('an earlier archive stays when %s', async (_case, happen, error) => {
  addImage(PHOTO, addDay('2024-03-05', image(createAttachmentUrl(PHOTO), 'sea')))
  writeFileSync(archive, 'earlier')
  saveFile.mockImplementation(async () => {
    happen()
    return archive
  })
  await expect(runExport()).rejects.toThrow(error)
  expect(readdirSync(folder)).toEqual(['journal.zip'])
  expect(readFileSync(archive, 'utf8')).toBe('earlier')
})

test('a journal that is locked while it is converted is not exported without its images', async () => {
  addImage(PHOTO, addDay('2024-03-05', image(createAttachmentUrl(PHOTO), 'sea')))
  const exporting = runExport()
  clearDEK()
  await expect(exporting).rejects.toThrow('Not authenticated')
})

test('cancelling writes nothing', async () => {
  addDay('2024-03-05', text('Words'))
  saveFile.mockResolvedValue(null)
  expect(await runExport()).toEqual({ canceled: true })
  expect(saveFile.mock.calls[0]?.[1].path).toMatch(/orvale-export-\d{4}-\d\d-\d\d\.zip$/)
  expect(readdirSync(folder)).toEqual([])
})

test('a program that quits meanwhile leaves no half of the journal behind', async () => {
  const program = `
    import { readdirSync } from 'node:fs'
    import { writeArchiveAtomically } from '${join(import.meta.dirname, 'write-archive.ts')}'
    function* days() {
      for (let day = 0; ; day++) yield { name: day + '.md', open: async () => Buffer.alloc(100_000) }
    }
    void writeArchiveAtomically('${archive}', days())
    setInterval(() => readdirSync('${folder}').length > 0 && process.exit(7), 5)`
  const exporting = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', program], {
    stdio: 'inherit',
  })
  expect(await once(exporting, 'exit')).toEqual([7, null])
  expect(readdirSync(folder)).toEqual([])
})
