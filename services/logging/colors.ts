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

let areColorsEnabled = true

export function disableColors(): void {
  areColorsEnabled = false
}

export function colorize(style: keyof typeof STYLES, text: string): string {
  const [on, off] = STYLES[style]
  return areColorsEnabled ? `\x1b[${on}m${text}\x1b[${off}m` : text
}

export function stripColors(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: colour codes begin with the escape character
  return text.replace(/\x1b\[[\d;]*m/g, '')
}
