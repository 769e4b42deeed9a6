const STYLES = {
  debug: [2, 22],
  info: [36, 39],
  warn: [33, 39],
  error: ['1;31', '22;39'],
  module: [34, 39],
  time: [2, 22],
  key: [36, 39],
  string: [32, 39],
  number: [33, 39],
  absent: [2, 22],
} as const

let colorsOn = true

/** For good: where the output goes does not change while the process lives. */
export function switchColorsOff(): void {
  colorsOn = false
}

export function styled(style: keyof typeof STYLES, text: string): string {
  const [on, off] = STYLES[style]
  return colorsOn ? `\x1b[${on}m${text}\x1b[${off}m` : text
}

export function withoutColors(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the escape character is what colours begin with
  return text.replace(/\x1b\[[\d;]*m/g, '')
}
