import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'

const sizes = [16, 24, 32, 48, 64, 128, 256, 512, 1024]

/** The picture types of an .icns file that hold a PNG of each size. */
const icnsTypes = {
  32: ['ic11'],
  64: ['ic12'],
  128: ['ic07'],
  256: ['ic08', 'ic13'],
  512: ['ic09', 'ic14'],
  1024: ['ic10'],
}

/** Makes each platform's application icons from the vector files: PNGs, an .ico and an .icns. */
export async function buildIcons(folder) {
  const logo = new URL('art/logo/', import.meta.url)
  const full = await readFile(new URL('app-icon.svg', logo))
  // Four narrow bands run together in a few pixels, so the small sizes have a mark with fewer and wider cuts.
  const small = await readFile(new URL('app-icon-small.svg', logo))

  const pictures = await Promise.all(
    sizes.map(async (size) => {
      const [source, drawnAt] = size <= 32 ? [small, 32] : [full, 1024]
      const png = await sharp(source, { density: (72 * size) / drawnAt })
        .resize(size, size)
        .png()
        .toBuffer()
      return { size, png }
    }),
  )

  await mkdir(folder, { recursive: true })
  await Promise.all([
    ...pictures.map(({ size, png }) => writeFile(join(folder, `${size}.png`), png)),
    writeFile(join(folder, 'orvale.ico'), ico(pictures.filter(({ size }) => size <= 256))),
    writeFile(join(folder, 'orvale.icns'), icns(pictures)),
  ])
}

function ico(pictures) {
  const header = Buffer.alloc(6 + 16 * pictures.length)
  header.writeUInt16LE(1, 2)
  header.writeUInt16LE(pictures.length, 4)
  let offset = header.length
  pictures.forEach(({ size, png }, index) => {
    const entry = 6 + 16 * index
    header.writeUInt8(size % 256, entry)
    header.writeUInt8(size % 256, entry + 1)
    header.writeUInt16LE(1, entry + 4)
    header.writeUInt16LE(32, entry + 6)
    header.writeUInt32LE(png.length, entry + 8)
    header.writeUInt32LE(offset, entry + 12)
    offset += png.length
  })
  return Buffer.concat([header, ...pictures.map(({ png }) => png)])
}

function icns(pictures) {
  const blocks = pictures.flatMap(({ size, png }) => (icnsTypes[size] ?? []).map((type) => block(type, png)))
  return block('icns', Buffer.concat(blocks))
}

function block(type, content) {
  const header = Buffer.alloc(8)
  header.write(type, 'latin1')
  header.writeUInt32BE(content.length + 8, 4)
  return Buffer.concat([header, content])
}
