import { setFlagsFromString } from 'node:v8'

// Node.js takes all the memory that there is before it looks for what can be freed, and this program runs all day. The room
// for new objects alone grows to 32 MB, much of it while the program is loaded, so both are set before that.
setFlagsFromString('--heap-growing-percent=50')
setFlagsFromString('--semi-space-growth-factor=1')
