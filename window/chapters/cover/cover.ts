/** The cover of each chapter follows from its id, so it is the same everywhere without being stored. */

import type { GrainientParameters } from '../../ui/grainient/parameters.ts'
import { fnv1a32 } from '../hash.ts'

interface CoverPalette {
  base: string
  light: string
  accent: string
  /** Darkens the cover under its title. */
  ink: string
}

const palette = (base: string, light: string, accent: string, ink: string): CoverPalette => ({
  base,
  light,
  accent,
  ink,
})

/** Their order decides which chapter has which. */
const chapterCoverPalettes = [
  palette('#e63168', '#ffd568', '#ff824a', '#62132f'),
  palette('#5034d9', '#fa8cca', '#8371ff', '#221361'),
  palette('#087d78', '#d9ef78', '#26d6ae', '#063e43'),
  palette('#1956d5', '#72e5eb', '#8382fa', '#102e77'),
  palette('#e45125', '#ffe48b', '#ff917a', '#742610'),
  palette('#b63288', '#ffae8e', '#ed66bc', '#571549'),
  palette('#b17b08', '#fff29b', '#f8ac32', '#4a350a'),
  palette('#718b14', '#e3f66f', '#22b894', '#203a16'),
  palette('#ba2540', '#ffbd8b', '#ee6246', '#5b1628'),
  palette('#29549b', '#fac78f', '#f47c4c', '#152e54'),
  palette('#627b9c', '#e4e4d7', '#a1cace', '#253d51'),
  palette('#754797', '#d2e69c', '#bc957d', '#39234f'),
] as const

export interface ChapterCover {
  palette: CoverPalette
  gradient: Partial<GrainientParameters>
}

export function chapterCover(chapterId: string): ChapterCover {
  const palette =
    chapterCoverPalettes[fnv1a32(`palette:${chapterId}`) % chapterCoverPalettes.length] ?? chapterCoverPalettes[0]
  const shape = fnv1a32(`shape:${chapterId}`)
  const texture = fnv1a32(`texture:${chapterId}`)
  return {
    palette,
    gradient: {
      timeSpeed: 0,
      grainAnimated: false,
      color1: palette.light,
      color2: palette.base,
      color3: palette.accent,
      colorBalance: (((shape >>> 4) % 21) - 10) / 100,
      blendAngle: shape % 360,
      blendSoftness: 0.1 + ((shape >>> 12) % 13) / 100,
      warpStrength: 1.4 + (shape % 21) / 10,
      warpFrequency: 3 + ((shape >>> 8) % 36) / 10,
      warpAmplitude: 35 + ((shape >>> 16) % 16),
      rotationAmount: 200 + ((shape >>> 6) % 501),
      noiseScale: 1.6 + ((shape >>> 18) % 21) / 10,
      centerX: (((shape >>> 10) % 33) - 16) / 100,
      centerY: (((shape >>> 20) % 25) - 12) / 100,
      zoom: 0.8 + ((shape >>> 14) % 41) / 100,
      grainAmount: 0.18 + (texture % 19) / 100,
      grainScale: 0.8 + ((texture >>> 8) % 33) / 10,
      contrast: 1.08,
      gamma: 1,
      saturation: 1.08,
    },
  }
}
