import type { ExtractionResult } from '#services/analysis/extraction-schemas.ts'
import type { PreparedMaterialization, PreparedMoment } from '#services/analysis/prepared-materialization.ts'
import { markdownToBlocks } from '#shared/markdown/markdown-to-blocks.ts'

/**
 * Converts the extracted moments into the form in which they are stored. The lists of threads, links and images are
 * always empty at present, because later stages of the analysis find these.
 */
export function prepareMaterialization(extraction: ExtractionResult): PreparedMaterialization {
  const { core, curation, moments, historical_links, attachment_assignments = [] } = extraction
  return {
    ...(core && { core: toCamelCaseCore(core) }),
    newThreads: curation.new_threads,
    curation: { renames: curation.renames.map(({ thread_id, name }) => ({ threadId: thread_id, name })) },
    moments: moments.map(prepareMoment),
    historicalRelations: historical_links.map(({ moment_id, thread_ref, anchor_text }) => ({
      momentId: moment_id,
      threadRef: thread_ref,
      anchorText: anchor_text,
    })),
    attachmentAssignments: attachment_assignments.map(({ attachment_id, moment_index, thread_refs }) => ({
      attachmentId: attachment_id,
      momentIndex: moment_index,
      threadRefs: thread_refs,
    })),
  }
}

function prepareMoment(moment: ExtractionResult['moments'][number]): PreparedMoment {
  const { name, summary, description, quotes, significance, related_thread_refs } = moment
  return {
    name,
    summary,
    content: description,
    legacyDescription: toBlockJson(description),
    quotes,
    significance,
    relatedThreadRefs: related_thread_refs,
  }
}

function toCamelCaseCore(core: NonNullable<ExtractionResult['core']>): PreparedMaterialization['core'] {
  const { entry_content, attempt_id, thread_snapshot, summary_updates } = core
  return {
    entryContent: entry_content,
    ...(attempt_id !== undefined && { attemptId: attempt_id }),
    ...(thread_snapshot && { threadSnapshot: thread_snapshot }),
    summaryUpdates: summary_updates.map(({ thread_ref, summary }) => ({ threadRef: thread_ref, summary })),
  }
}

/** Returns the text in the JSON format of the BlockNote editor, which older versions of the program read. */
export function toBlockJson(markdown: string): string {
  const text = markdown.trim()
  if (!text) return '[]'
  try {
    return JSON.stringify(markdownToBlocks(text))
  } catch {
    return JSON.stringify([{ type: 'paragraph', content: [{ type: 'text', text, styles: {} }] }])
  }
}
