import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { registerLinkHandler } from './link-handler.ts'

const hasTools = ['xdg-mime', 'gio'].every((program) => {
  try {
    return execFileSync('which', [program])
  } catch {
    return false
  }
})

test.runIf(process.platform === 'linux' && hasTools)(
  'lets the system start the program with the link as its last argument',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'home-'))
    vi.stubEnv('HOME', home)
    for (const name of ['XDG_DATA_HOME', 'XDG_CONFIG_HOME', 'XDG_CURRENT_DESKTOP', 'DESKTOP_SESSION'])
      vi.stubEnv(name, undefined)

    // These characters have a special meaning in a shell or in a desktop entry.
    const folder = join(home, 'a "quoted" $HOME `id` \\n folder')
    mkdirSync(folder)
    const program = join(folder, 'program')
    writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$@" > "${home}/arguments"\n`)
    chmodSync(program, 0o755)
    await registerLinkHandler({ scheme: 'orvale-test', name: 'Orvale', command: [program, '100% b', folder] })

    execFileSync('gio', ['open', 'orvale-test://auth?code=1&next=%2Fa'])
    const received = () => {
      try {
        return readFileSync(join(home, 'arguments'), 'utf8')
      } catch {
        return ''
      }
    }
    await expect.poll(received).toBe(['100% b', folder, 'orvale-test://auth?code=1&next=%2Fa', ''].join('\n'))
  },
)
