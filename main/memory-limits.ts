import { setFlagsFromString } from 'node:v8'

// By default, Node.js lets its memory grow a lot before it removes unused objects. This program runs all day, so these
// flags keep its memory small. The second flag keeps the area for new objects from growing to 32 MB. Set both before
// the rest of the program is loaded, because loading it already makes the memory grow.
setFlagsFromString('--heap-growing-percent=50')
setFlagsFromString('--semi-space-growth-factor=1')
