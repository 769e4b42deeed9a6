import type { ExtractionResult } from '#services/analysis/extraction-schemas.ts'
import type { PreparedMaterialization, PreparedMoment } from '#services/analysis/prepared-materialization.ts'
import { withServerEditorDom } from '#services/editor/headless-editor.ts'

export async function prepareMaterialization(extraction: ExtractionResult): Promise<PreparedMaterialization> {
  const { core, curation, historical_links, attachment_assignments = [] } = extraction
  const moments: PreparedMoment[] = []
  for (const { name, summary, description, quotes, significance, related_thread_refs } of extraction.moments) {
    const legacyDescription = await toBlockJson(description)
    const relatedThreadRefs = related_thread_refs
    moments.push({ name, summary, content: description, legacyDescription, quotes, significance, relatedThreadRefs })
  }
  return {
    ...(core && { core: prepareCore(core) }),
    newThreads: curation.new_threads,
    curation: { renames: curation.renames.map(({ thread_id, name }) => ({ threadId: thread_id, name })) },
    moments,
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

function prepareCore(core: NonNullable<ExtractionResult['core']>): PreparedMaterialization['core'] {
  const { entry_content, attempt_id, thread_snapshot, summary_updates } = core
  return {
    entryContent: entry_content,
    ...(attempt_id !== undefined && { attemptId: attempt_id }),
    ...(thread_snapshot && { threadSnapshot: thread_snapshot }),
    summaryUpdates: summary_updates.map(({ thread_ref, summary }) => ({ threadRef: thread_ref, summary })),
  }
}

/** The editor's blocks as JSON. Where the editor makes nothing of a text, it becomes one plain paragraph. */
export async function toBlockJson(markdown: string): Promise<string> {
  const text = markdown.trim()
  if (!text) return '[]'
  const blocks = await withServerEditorDom((editor) => editor.tryParseMarkdownToBlocks(text)).catch(() => [])
  const plain = [{ type: 'paragraph', content: [{ type: 'text', text }] }]
  return JSON.stringify(blocks.length > 0 ? blocks : plain)
}
