import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'

const iconSizes = [16, 24, 32, 48, 64, 128, 256, 512, 1024]

/** The types of the images in an .icns file, by size in pixels. Some sizes have one type for each kind of screen. */
const icnsTypes = {
  32: ['ic11'],
  64: ['ic12'],
  128: ['ic07'],
  256: ['ic08', 'ic13'],
  512: ['ic09', 'ic14'],
  1024: ['ic10'],
}

/** Creates the program's icons from the SVG files: PNGs, an .ico file for Windows and an .icns file for macOS. */
export async function buildIcons(folder) {
  const logoFolder = new URL('art/logo/', import.meta.url)
  const largeLogo = await readFile(new URL('app-icon.svg', logoFolder))
  // The logo has four narrow bands, which would blur in a small icon. Small sizes have a simpler logo with wider gaps.
  const smallLogo = await readFile(new URL('app-icon-small.svg', logoFolder))

  const images = await Promise.all(
    iconSizes.map(async (size) => {
      const [svg, svgSize] = size <= 32 ? [smallLogo, 32] : [largeLogo, 1024]
      const png = await sharp(svg, { density: (72 * size) / svgSize })
        .resize(size, size)
        .png()
        .toBuffer()
      return { size, png }
    }),
  )

  await mkdir(folder, { recursive: true })
  await Promise.all([
    ...images.map(({ size, png }) => writeFile(join(folder, `${size}.png`), png)),
    writeFile(join(folder, 'orvale.ico'), encodeIco(images.filter(({ size }) => size <= 256))),
    writeFile(join(folder, 'orvale.icns'), encodeIcns(images)),
  ])
}

const ICO_HEADER_LENGTH = 6
const ICO_ENTRY_LENGTH = 16

function encodeIco(images) {
  const header = Buffer.alloc(ICO_HEADER_LENGTH + ICO_ENTRY_LENGTH * images.length)
  header.writeUInt16LE(1, 2) // file type: icon
  header.writeUInt16LE(images.length, 4)
  let pngOffset = header.length
  for (const [index, { size, png }] of images.entries()) {
    const entry = ICO_HEADER_LENGTH + ICO_ENTRY_LENGTH * index
    const storedSize = size === 256 ? 0 : size // the field has only one byte, and 0 means 256
    header.writeUInt8(storedSize, entry) // width
    header.writeUInt8(storedSize, entry + 1) // height
    header.writeUInt16LE(1, entry + 4) // colour planes
    header.writeUInt16LE(32, entry + 6) // bits per pixel
    header.writeUInt32LE(png.length, entry + 8)
    header.writeUInt32LE(pngOffset, entry + 12)
    pngOffset += png.length
  }
  return Buffer.concat([header, ...images.map(({ png }) => png)])
}

function encodeIcns(images) {
  const blocks = images.flatMap(({ size, png }) => (icnsTypes[size] ?? []).map((type) => encodeIcnsBlock(type, png)))
  return encodeIcnsBlock('icns', Buffer.concat(blocks))
}

/** Encodes a block of an .icns file: its type, total length and content. The whole file is such a block, too. */
function encodeIcnsBlock(type, content) {
  const header = Buffer.alloc(8)
  header.write(type, 'latin1')
  header.writeUInt32BE(header.length + content.length, 4)
  return Buffer.concat([header, content])
}
