/**
 * A number that is the same for a text on every device and every day: it decides what varies between chapters, so that none
 * of it has to be stored. (32-bit FNV-1a over UTF-16 units.)
 */
export function fnv1a32(text: string, seed = 0): number {
  let hash = 2166136261 ^ seed
  for (let place = 0; place < text.length; place++) hash = Math.imul(hash ^ text.charCodeAt(place), 16777619)
  return hash >>> 0
}

/** From 0 to 1; another one with another seed. */
export function seededHashFraction(text: string, seed: number): number {
  return fnv1a32(text, seed) / 0xffffffff
}
