import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { APP_VERSION } from '#config/environment.ts'
import { backendConfig } from '../../account/session/backend-client.ts'
import { useAppStore } from '../../state/app-store.ts'
import { fetchReleaseNotes, type ReleaseNotes } from './release-notes.ts'

const LAST_SEEN_KEY = 'orvale:last-seen-release-notes-version'
const RETRY_MS = 60_000

interface ReleaseNotesState {
  notes: ReleaseNotes | null
  hasUnseenRelease: boolean
  /** Hides the notes of this version permanently on this device. */
  dismiss(): void
}

/** Loads the release notes of the running version, unless the user has already seen them. */
export function useReleaseNotes(): ReleaseNotesState {
  const [isUnseen, setUnseen] = useState(() => !hasSeenCurrentReleaseNotes())
  const isReachable = useAppStore(({ serviceStatus }) => serviceStatus.hasInternet && serviceStatus.isSupabaseAvailable)
  const backend = backendConfig.supabase
  const { data, isSuccess } = useQuery({
    queryKey: ['published-release', backend.url, 'stable', APP_VERSION],
    queryFn: ({ signal }) => fetchReleaseNotes(backend, APP_VERSION, signal),
    enabled: isUnseen && isReachable,
    gcTime: 0,
    retry: false,
    refetchInterval: ({ state }) => (state.data ? false : RETRY_MS),
    refetchOnWindowFocus: ({ state }) => (state.data ? false : 'always'),
    refetchOnReconnect: 'always',
  })
  const notes = isReachable && isSuccess ? data : null
  return {
    notes,
    hasUnseenRelease: isUnseen && notes !== null,
    dismiss() {
      if (!notes) return
      storeSeenVersion(notes.version)
      setUnseen(false)
    },
  }
}

/** Also returns true if `localStorage` can't be read, because the notes would otherwise open at every start. */
function hasSeenCurrentReleaseNotes(): boolean {
  try {
    return localStorage.getItem(LAST_SEEN_KEY) === APP_VERSION
  } catch {
    return true
  }
}

function storeSeenVersion(version: string): void {
  try {
    localStorage.setItem(LAST_SEEN_KEY, version)
  } catch {
    // The dialog closes anyway. At worst, the notes are shown again after the next start.
  }
}
