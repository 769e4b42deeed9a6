import { readFileSync } from 'node:fs'
import { dirname, extname, join, parse } from 'node:path'
import type { NewRelease } from './backend/releases.ts'

/**
 * Reads the release notes of a version from a Markdown file. It contains a title, a first paragraph as the summary, a
 * list of what is new, and images. Each image is on a line of its own, with a caption: ![description](image.webp "The
 * caption").
 */
export function readReleaseNotes(file: string, version: string): NewRelease {
  const text = readFileSync(file, 'utf8')
  const title = /^# (.+)$/m.exec(text)?.[1] ?? ''
  const imageLine = /^!\[(.+)\]\((\S+) "(.+)"\)$/gm
  const images = [...text.matchAll(imageLine)].map(([, alt = '', fileName = '', caption = '']) => ({
    name: parse(fileName).name,
    extension: extname(fileName).slice(1) as NewRelease['images'][number]['extension'],
    base64: readFileSync(join(dirname(file), fileName)).toString('base64'),
    alt,
    caption,
  }))
  const body = text
    .replace(/^# .+$/m, '')
    .replace(imageLine, '')
    .trim()
  const [summary = ''] = body.split(/\n\s*\n/)
  const highlights = [...body.matchAll(/^- (.+)$/gm)].map(([, point = '']) => point).slice(0, 5)
  return { version, title, summary: summary.replace(/\s+/g, ' '), body, highlights, images }
}
