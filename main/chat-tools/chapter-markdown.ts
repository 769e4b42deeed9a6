/*
 * Turns each scene into a list of text blocks, whose timeline and figures are one block each with
 * a line per item, and then joins the blocks of the whole chapter with blank lines.
 */
import type { ChapterDocument, ChapterFigure, ChapterNarrativeScene } from '#shared/chapter-document.ts'
import { citationContentToPlainText as plain } from '#shared/citation-markers.ts'

/** Returns the chapter as Markdown for a model to read: its text and numbers, without images and citations. */
export function chapterDocumentToMarkdown({ title, summary, scenes }: ChapterDocument): string {
  return [`# ${plain(title)}`, plain(summary), ...scenes.flatMap(sceneToMarkdown)].join('\n\n').trim()
}

function sceneToMarkdown({ title, paragraphs, timeline, figures }: ChapterNarrativeScene): string[] {
  const parts = [`## ${plain(title)}`, ...paragraphs.map(plain)]
  if (timeline) {
    const items = timeline.items.map(({ date, title, text }) => `- **${date} — ${plain(title)}**: ${plain(text)}`)
    parts.push(['### Timeline', ...items].join('\n'))
  }
  if (figures) parts.push(['### In numbers', ...figures.items.map(figureToMarkdown)].join('\n'))
  return parts
}

/**
 * A `reported` value is printed as it is. Other kinds are counts of entries, stored as text: `'1'`
 * gives "1 entry in this month", and `'3'` gives "3 entries in this month".
 */
function figureToMarkdown({ kind, value, label, evidence }: ChapterFigure): string {
  const unit = value === '1' ? 'entry' : 'entries'
  const number = kind === 'reported' ? value : `${value} ${unit} in this month`
  const quote = evidence ? ` — “${evidence}”` : ''
  return `- **${number}**: ${label}${quote}`
}
