/** Derives the cover of a chapter from its id. So it looks the same on every device without being stored. */

import type { GrainientParameters } from '../../ui/grainient/parameters.ts'
import { fnv1a32 } from '../hash.ts'

interface CoverPalette {
  base: string
  light: string
  accent: string
  /** The dark colour behind the title. */
  ink: string
}

const createPalette = (base: string, light: string, accent: string, ink: string): CoverPalette => ({
  base,
  light,
  accent,
  ink,
})

/** Don't change the order or the number of palettes, or existing chapters get other colours. */
const chapterCoverPalettes = [
  createPalette('#e63168', '#ffd568', '#ff824a', '#62132f'),
  createPalette('#5034d9', '#fa8cca', '#8371ff', '#221361'),
  createPalette('#087d78', '#d9ef78', '#26d6ae', '#063e43'),
  createPalette('#1956d5', '#72e5eb', '#8382fa', '#102e77'),
  createPalette('#e45125', '#ffe48b', '#ff917a', '#742610'),
  createPalette('#b63288', '#ffae8e', '#ed66bc', '#571549'),
  createPalette('#b17b08', '#fff29b', '#f8ac32', '#4a350a'),
  createPalette('#718b14', '#e3f66f', '#22b894', '#203a16'),
  createPalette('#ba2540', '#ffbd8b', '#ee6246', '#5b1628'),
  createPalette('#29549b', '#fac78f', '#f47c4c', '#152e54'),
  createPalette('#627b9c', '#e4e4d7', '#a1cace', '#253d51'),
  createPalette('#754797', '#d2e69c', '#bc957d', '#39234f'),
] as const

export interface ChapterCover {
  palette: CoverPalette
  gradient: Partial<GrainientParameters>
}

export function chapterCover(chapterId: string): ChapterCover {
  const paletteIndex = fnv1a32(`palette:${chapterId}`) % chapterCoverPalettes.length
  const palette = chapterCoverPalettes[paletteIndex] ?? chapterCoverPalettes[0]
  return { palette, gradient: createGradient(chapterId, palette) }
}

/**
 * Derives the gradient from the chapter's id. Each parameter uses other bits of a hash, so that they vary
 * independently.
 */
function createGradient(chapterId: string, palette: CoverPalette): Partial<GrainientParameters> {
  const shapeHash = fnv1a32(`shape:${chapterId}`)
  const textureHash = fnv1a32(`texture:${chapterId}`)
  return {
    timeSpeed: 0,
    grainAnimated: false,
    color1: palette.light,
    color2: palette.base,
    color3: palette.accent,
    colorBalance: pickInteger(shapeHash >>> 4, -10, 10) / 100,
    blendAngle: pickInteger(shapeHash, 0, 359),
    blendSoftness: pickInteger(shapeHash >>> 12, 10, 22) / 100,
    warpStrength: pickInteger(shapeHash, 14, 34) / 10,
    warpFrequency: pickInteger(shapeHash >>> 8, 30, 65) / 10,
    warpAmplitude: pickInteger(shapeHash >>> 16, 35, 50),
    rotationAmount: pickInteger(shapeHash >>> 6, 200, 700),
    noiseScale: pickInteger(shapeHash >>> 18, 16, 36) / 10,
    centerX: pickInteger(shapeHash >>> 10, -16, 16) / 100,
    centerY: pickInteger(shapeHash >>> 20, -12, 12) / 100,
    zoom: pickInteger(shapeHash >>> 14, 80, 120) / 100,
    grainAmount: pickInteger(textureHash, 18, 36) / 100,
    grainScale: pickInteger(textureHash >>> 8, 8, 40) / 10,
    contrast: 1.08,
    gamma: 1,
    saturation: 1.08,
  }
}

function pickInteger(hash: number, min: number, max: number): number {
  const valueCount = max - min + 1
  return min + (hash % valueCount)
}
