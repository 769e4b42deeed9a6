import { getRouteApi, Navigate } from '@tanstack/react-router'
import { parseDayKey, toDayKey } from '#shared/day-key.ts'
import { useAppStore } from '../state/app-store.ts'
import { EntryPage } from './entry-page.tsx'

const route = getRouteApi('/_app/journal')

export function JournalPage() {
  const search = route.useSearch()
  const { date } = search
  if (date && parseDayKey(date))
    return <EntryPage key={date} dayKey={date} initiallyOpenReflection={search.reflect === 'open'} />

  // Put the date into the URL. Otherwise the page would change to the next day at midnight, while someone is writing.
  const chosen = useAppStore.getState().selectedJournalDate ?? toDayKey(new Date())
  return <Navigate to="/journal" search={{ ...search, date: chosen }} replace />
}
