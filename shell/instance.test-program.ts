// Test program that takes the instance lock. It prints whether it is the first instance, and the arguments of later
// starts.
import { lockInstance } from './instance.ts'

const [folder = '', ...args] = process.argv.slice(2)
const printJson = (event: unknown) => console.log(JSON.stringify(event))

const first = await lockInstance(folder, args, (laterArgs) => printJson({ laterArgs }))
printJson({ first })
if (first) setInterval(() => {}, 1000)
