// Test program that opens a window with the given browser profile, and runs until it is killed.
import { ORIGIN, startTestShell } from './test-shell.ts'

const [userDataDir] = process.argv.slice(2)
const { shell } = startTestShell({ '/': '<title>Test</title>' }, { userDataDir })
const window = await shell.createWindow('/')
window.on('loaded', () => console.log(ORIGIN))
