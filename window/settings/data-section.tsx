import { useState } from 'react'
import { getErrorMessage } from '#shared/error-message.ts'
import type { MarkdownExportResult } from '#shared/markdown-export.ts'
import { pluralize } from '#shared/pluralize.ts'
import { Button } from '../ui/button.tsx'
import type { UnavailableReason } from './availability.tsx'
import { CloudSync } from './cloud-sync.tsx'
import { SettingsGroup, SettingsRow } from './settings-group.tsx'

export function DataSection({ syncReason }: { syncReason: UnavailableReason }) {
  return (
    <>
      <CloudSync syncReason={syncReason} />
      <SettingsGroup title="Export">
        <JournalExport />
      </SettingsGroup>
    </>
  )
}

interface ExportState {
  status: 'idle' | 'exporting' | 'partial' | 'success' | 'error'
  message?: string
}

const tones = { idle: 'muted', exporting: 'muted', partial: 'normal', success: 'normal', error: 'danger' } as const

function JournalExport() {
  const [{ status, message }, setState] = useState<ExportState>({ status: 'idle' })

  const exportJournal = async () => {
    setState({ status: 'exporting', message: 'Preparing your journal archive...' })
    try {
      setState(describeExport(await shellAPI.exportJournalMarkdownArchive()))
    } catch (error) {
      console.error('[DataSection] Failed to export journal archive:', error)
      setState({
        status: 'error',
        message: getErrorMessage(error, "Orvale couldn't export your journal archive right now."),
      })
    }
  }

  return (
    <SettingsRow
      title="Journal Markdown Archive"
      description="Create a ZIP archive of Markdown files for every saved journal entry on this device. This export works offline and only includes the entry body for each day."
      message={message}
      tone={tones[status]}
    >
      <Button variant="outline" disabled={status === 'exporting'} onClick={() => void exportJournal()}>
        {status === 'exporting' ? 'Exporting...' : 'Export Markdown ZIP'}
      </Button>
    </SettingsRow>
  )
}

/**
 * Returns the message about an export. If both entries and images are missing from the exported file, it only mentions
 * the entries.
 */
export function describeExport(result: MarkdownExportResult): ExportState {
  if (result.canceled) return { status: 'idle' }
  const { fileName, exportedCount, skippedDates, missingAttachmentIds = [] } = result
  const unreadableCount = skippedDates.length
  const missingImageCount = missingAttachmentIds.length
  if (exportedCount === 0) return describeEmptyExport(unreadableCount)

  const savedMessage = `Saved ${fileName} with ${exportedCount} ${pluralize(exportedCount, 'entry', 'entries')}.`
  if (unreadableCount > 0) {
    const skipped = `${unreadableCount} unreadable ${pluralize(unreadableCount, 'entry', 'entries')}`
    return { status: 'partial', message: `${savedMessage} Skipped ${skipped}.` }
  }
  if (missingImageCount > 0) {
    const replaced = pluralize(
      missingImageCount,
      'image was replaced with a marker',
      'images were replaced with markers',
    )
    return { status: 'partial', message: `Saved ${fileName}. ${missingImageCount} unavailable ${replaced}.` }
  }
  return { status: 'success', message: savedMessage }
}

function describeEmptyExport(unreadableCount: number): ExportState {
  if (unreadableCount === 0) {
    return { status: 'idle', message: 'There are no saved journal entries on this device to export yet.' }
  }
  const entriesWere = pluralize(unreadableCount, 'entry was', 'entries were')
  const message = `Orvale couldn't create an archive because ${unreadableCount} ${entriesWere} unreadable.`
  return { status: 'error', message }
}
