import { readFileSync } from 'node:fs'
import { dirname, extname, join, parse } from 'node:path'
import type { NewRelease } from './backend/releases.ts'

/**
 * Reads the notes of a version from one Markdown file: its title, a first paragraph that says it in short, a list of what is
 * new, and pictures with captions, each on a line of its own: ![what is seen](picture.webp "The caption").
 */
export function readReleaseNotes(file: string, version: string): NewRelease {
  const text = readFileSync(file, 'utf8')
  const title = /^# (.+)$/m.exec(text)?.[1] ?? ''
  const pictureLine = /^!\[(.+)\]\((\S+) "(.+)"\)$/gm
  const pictures = [...text.matchAll(pictureLine)].map(([, alt = '', picture = '', caption = '']) => ({
    name: parse(picture).name,
    extension: extname(picture).slice(1) as NewRelease['pictures'][number]['extension'],
    base64: readFileSync(join(dirname(file), picture)).toString('base64'),
    alt,
    caption,
  }))
  const body = text
    .replace(/^# .+$/m, '')
    .replace(pictureLine, '')
    .trim()
  const [summary = ''] = body.split(/\n\s*\n/)
  const highlights = [...body.matchAll(/^- (.+)$/gm)].map(([, point = '']) => point).slice(0, 5)
  return { version, title, summary: summary.replace(/\s+/g, ' '), body, highlights, pictures }
}
