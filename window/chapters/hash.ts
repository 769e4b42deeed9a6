/**
 * Returns the 32-bit FNV-1a hash of a text. The cover, the layout and the map of a chapter are derived from such
 * hashes, so they look the same on every device without being stored.
 */
export function fnv1a32(text: string, seed = 0): number {
  let hash = FNV_OFFSET_BASIS ^ seed
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME)
  }
  const unsignedHash = hash >>> 0
  return unsignedHash
}

const FNV_OFFSET_BASIS = 2166136261
const FNV_PRIME = 16777619
const MAX_HASH = 0xffffffff

/** Returns a number from 0 to 1 that looks random, but is always the same for the same text and seed. */
export function seededHashFraction(text: string, seed: number): number {
  return fnv1a32(text, seed) / MAX_HASH
}
