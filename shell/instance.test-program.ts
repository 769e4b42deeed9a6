// A program that may run once: says whether it is the first, and what later starts hand to it.
import { lockInstance } from './instance.ts'

const [folder = '', ...args] = process.argv.slice(2)
const say = (event: unknown) => console.log(JSON.stringify(event))

const first = await lockInstance(folder, args, (laterArgs) => say({ laterArgs }))
say({ first })
if (first) setInterval(() => {}, 1000)
