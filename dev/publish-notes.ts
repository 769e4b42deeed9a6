/** `npm run notes [file]` publishes the release notes of this version on the local backend, which must be running. */

import { APP_VERSION } from '#config/environment.ts'
import { readReleaseNotes } from './release-notes.ts'

const file = process.argv[2] ?? 'dev/release-notes/notes.md'
const response = await fetch('http://127.0.0.1:54321/dev/releases', {
  method: 'PUT',
  body: JSON.stringify(readReleaseNotes(file, APP_VERSION)),
})
if (!response.ok) throw new Error(`The local backend refused the notes: ${await response.text()}`)
console.log(
  `Published for version ${APP_VERSION}. A window that has not shown these notes yet opens them within a minute.`,
)
