export interface GrainientParameters {
  timeSpeed: number
  /** Moves the edges of all colour bands in the same direction. */
  colorBalance: number
  warpStrength: number
  warpFrequency: number
  warpSpeed: number
  /** A larger value gives a weaker warp, because the warp is divided by it. */
  warpAmplitude: number
  /** The direction in which one colour blends into the next, in degrees. */
  blendAngle: number
  blendSoftness: number
  /** How far the noise can turn the pattern, in degrees. */
  rotationAmount: number
  noiseScale: number
  grainAmount: number
  grainScale: number
  grainAnimated: boolean
  contrast: number
  gamma: number
  /** 0 makes the picture grey, and 1 keeps its colours. */
  saturation: number
  /** Moves the centre of the pattern. 1 is the width or height of the element. */
  centerX: number
  centerY: number
  zoom: number
  /** Six hexadecimal digits, with or without a "#" before them. */
  color1: string
  color2: string
  color3: string
}

export const grainientDefaults: GrainientParameters = {
  timeSpeed: 0.25,
  colorBalance: 0,
  warpStrength: 1,
  warpFrequency: 5,
  warpSpeed: 2,
  warpAmplitude: 50,
  blendAngle: 0,
  blendSoftness: 0.05,
  rotationAmount: 500,
  noiseScale: 2,
  grainAmount: 0.1,
  grainScale: 2,
  grainAnimated: false,
  contrast: 1.5,
  gamma: 1,
  saturation: 1,
  centerX: 0,
  centerY: 0,
  zoom: 0.9,
  color1: '#FF9FFC',
  color2: '#5227FF',
  color3: '#B497CF',
}

export function withDefaults(parameters: Partial<GrainientParameters>): GrainientParameters {
  const givenParameters = Object.entries(parameters).filter(([, value]) => value !== undefined)
  return { ...grainientDefaults, ...Object.fromEntries(givenParameters) }
}

/** Returns red, green and blue from 0 to 1. Any text that isn't a colour becomes white. */
export function parseHexColor(text: string): [number, number, number] {
  const digits = /^#?([0-9a-f]{6})$/i.exec(text)?.[1]
  if (!digits) return [1, 1, 1]
  const readChannel = (start: number) => Number.parseInt(digits.slice(start, start + 2), 16) / 255
  return [readChannel(0), readChannel(2), readChannel(4)]
}
