import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { openExternal } from './external.ts'

afterEach(() => vi.unstubAllEnvs())

test.runIf(process.platform === 'linux')(
  'passes a web address to the browser as a single argument, and refuses other addresses',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'open-'))
    const opened = join(folder, 'opened')
    writeFileSync(
      join(folder, 'xdg-open'),
      `#!/bin/sh\necho "$#" "$1" >> "${opened}"\ncase "$1" in *fail*) exit 3;; esac\n`,
    )
    chmodSync(join(folder, 'xdg-open'), 0o755)
    vi.stubEnv('PATH', folder)

    await openExternal('https://example.com/$(id);id?a=1&b="2 3"')
    await expect(openExternal('https://example.com/fail')).rejects.toThrow('could not open')
    for (const address of ['file:///etc/passwd', 'orvale://x', '--help', 'javascript:alert(1)']) {
      await expect(openExternal(address)).rejects.toThrow()
    }
    expect(readFileSync(opened, 'utf8').trim().split('\n')).toEqual([
      '1 https://example.com/$(id);id?a=1&b=%222%203%22',
      '1 https://example.com/fail',
    ])
  },
)
