export interface GrainientParameters {
  /** From seconds to the pattern's own time. */
  timeSpeed: number
  /** Shifts the edges of all colour bands alike. */
  colorBalance: number
  warpStrength: number
  warpFrequency: number
  warpSpeed: number
  /** Divides the warp: larger means a smaller displacement. */
  warpAmplitude: number
  /** Degrees of the axis along which the colours blend. */
  blendAngle: number
  blendSoftness: number
  /** Degrees of the swirl that the noise drives. */
  rotationAmount: number
  noiseScale: number
  grainAmount: number
  grainScale: number
  grainAnimated: boolean
  contrast: number
  gamma: number
  /** 0 gives grey, 1 leaves the colours alone. */
  saturation: number
  /** Moves the pattern's centre, in units of the element's size. */
  centerX: number
  centerY: number
  zoom: number
  /** Six hexadecimal digits, with or without "#". */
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

export function withDefaults(given: Partial<GrainientParameters>): GrainientParameters {
  const present = Object.entries(given).filter(([, value]) => value !== undefined)
  return { ...grainientDefaults, ...Object.fromEntries(present) }
}

/** The three channels from 0 to 1; white for any text that is no colour. */
export function colorChannels(text: string): [number, number, number] {
  const digits = /^#?([0-9a-f]{6})$/i.exec(text)?.[1]
  if (!digits) return [1, 1, 1]
  const value = Number.parseInt(digits, 16)
  return [(value >> 16) / 255, ((value >> 8) & 255) / 255, (value & 255) / 255]
}
