// Starts the backend in a process that `durability.test.ts` can kill.
import { startBackend } from './server.ts'

const { url } = await startBackend({ port: 0, dataDir: process.argv[2] })
console.log(url)
