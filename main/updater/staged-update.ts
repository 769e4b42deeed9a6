/** Remembers an update that was downloaded but not installed, so that the next start can install it. */

import { readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { DownloadedRelease, Release } from '#shell/updater.ts'
import { writeFileAtomically } from '../atomic-file.ts'
import { getWindowDataPath } from '../paths.ts'

const getStagedUpdateRecordPath = () => join(getWindowDataPath(), 'staged-desktop-update.json')
const joinChecksums = (release: Release) => release.files.map((file) => file.sha512).join(',')

export function saveStagedUpdateRecord(release: DownloadedRelease): void {
  const record = {
    version: release.version,
    checksums: joinChecksums(release),
    downloadedFile: release.downloadedFile,
  }
  writeFileAtomically(getStagedUpdateRecordPath(), JSON.stringify(record))
}

export function isStagedUpdate(release: Release): boolean {
  try {
    const record = JSON.parse(readFileSync(getStagedUpdateRecordPath(), 'utf8'))
    return (
      record.version === release.version &&
      record.checksums === joinChecksums(release) &&
      statSync(record.downloadedFile).isFile()
    )
  } catch {
    return false
  }
}

export function deleteStagedUpdateRecord(): void {
  rmSync(getStagedUpdateRecordPath())
}
