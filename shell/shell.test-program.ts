// Opens a window on the given profile and stays until it is killed.
import { ORIGIN, startTestShell } from './test-shell.ts'

const [userDataDir] = process.argv.slice(2)
const { shell } = startTestShell({ '/': '<title>Test</title>' }, { userDataDir })
const window = await shell.createWindow('/')
window.on('loaded', () => console.log(ORIGIN))
