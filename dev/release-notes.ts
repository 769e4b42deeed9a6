import { readFileSync } from 'node:fs'
import { dirname, extname, join, parse } from 'node:path'
import type { NewImage, NewRelease } from './backend/releases.ts'

/** An image on a line of its own: ![description](image.webp "The caption"). */
const IMAGE_LINE = /^!\[(.+)\]\((\S+) "(.+)"\)$/gm

/**
 * Reads the release notes of a version from a Markdown file. It contains a title, a first paragraph as the summary, a
 * list of what is new, and images with captions.
 */
export function readReleaseNotes(file: string, version: string): NewRelease {
  const text = readFileSync(file, 'utf8')
  const title = /^# (.+)$/m.exec(text)?.[1] ?? ''
  const body = text
    .replace(/^# .+$/m, '')
    .replace(IMAGE_LINE, '')
    .trim()
  const [summary = ''] = body.split(/\n\s*\n/)
  const listItems = [...body.matchAll(/^- (.+)$/gm)].map(([, item = '']) => item)
  return {
    version,
    title,
    summary: summary.replace(/\s+/g, ' '),
    body,
    highlights: listItems.slice(0, 5),
    images: readImages(text, dirname(file)),
  }
}

function readImages(text: string, folder: string): NewImage[] {
  return [...text.matchAll(IMAGE_LINE)].map(([, alt = '', fileName = '', caption = '']) => ({
    name: parse(fileName).name,
    extension: extname(fileName).slice(1) as NewImage['extension'],
    base64: readFileSync(join(folder, fileName)).toString('base64'),
    alt,
    caption,
  }))
}
