import { execFileSync, spawnSync } from 'node:child_process'
import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { chooseSavePath, getDownloadsFolder } from './save-dialog.ts'

const isLinux = process.platform === 'linux'
const hasBus = isLinux && spawnSync('which', ['dbus-run-session']).status === 0
const folder = mkdtempSync(join(tmpdir(), 'save-'))
afterEach(() => vi.unstubAllEnvs())

test.runIf(hasBus).each([
  ['file:///home/a/M%C3%A4rz%20100%25.zip', '/home/a/März 100%.zip'],
  ['cancel', null],
])('shows the dialog of the desktop portal, which answers %s', (answer, chosen) => {
  const program = ['--import', 'tsx', 'shell/save-dialog.test-portal.ts', answer, '/home/é/Orvale.zip']
  const output = execFileSync('dbus-run-session', ['--', process.execPath, ...program], {
    stdio: 'pipe',
    encoding: 'utf8',
  })
  expect(
    output
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line)),
  ).toEqual([['Export Markdown ZIP', 'Export', 'Orvale.zip', [['ZIP Archive', [[0, '*.zip']]]]], '/home/é\0', chosen])
})

test.runIf(isLinux)('shows the dialog of Zenity if there is no portal, and rejects if there is neither', async () => {
  const dialog = { title: 'T', button: 'B', path: '/home/a b/x.zip', filter: { name: 'ZIP', extension: 'zip' } }
  const zenity = (script: string) => {
    writeFileSync(join(folder, 'zenity'), `#!/bin/sh\n${script}\n`)
    chmodSync(join(folder, 'zenity'), 0o755)
  }
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere')
  vi.stubEnv('PATH', folder)
  await expect(chooseSavePath(dialog)).rejects.toThrow('No save dialog could be shown')
  zenity(`echo "$*" > "${folder}/arguments"; echo "/home/a b/y.zip "`)
  expect(await chooseSavePath(dialog)).toBe('/home/a b/y.zip ')
  expect(readFileSync(join(folder, 'arguments'), 'utf8')).toContain('--filename=/home/a b/x.zip')
  zenity('exit 1')
  expect(await chooseSavePath(dialog)).toBeNull()
})

test.runIf(isLinux)('reads the downloads folder from the settings of the desktop', async () => {
  vi.stubEnv('HOME', folder)
  vi.stubEnv('XDG_CONFIG_HOME', folder)
  expect(await getDownloadsFolder()).toBe(join(folder, 'Downloads'))
  writeFileSync(join(folder, 'user-dirs.dirs'), '# comment\nXDG_DOWNLOAD_DIR="$HOME/Geladenes"\n')
  expect(await getDownloadsFolder()).toBe(join(folder, 'Geladenes'))
})
