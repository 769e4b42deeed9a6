// The backend that survival.test.ts kills.
import { startBackend } from './server.ts'

const { url } = await startBackend({ port: 0, dataDir: process.argv[2] })
console.log(url)
