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
  /** They never come again on this device. */
  dismiss(): void
}

/** The notes of this version, until somebody has seen them. */
export function useReleaseNotes(): ReleaseNotesState {
  const [isUnseen, setUnseen] = useState(() => !wasSeen())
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
  const notes = (isReachable && isSuccess && data) || null
  return {
    notes,
    hasUnseenRelease: isUnseen && notes !== null,
    dismiss() {
      if (!notes) return
      rememberSeen(notes.version)
      setUnseen(false)
    },
  }
}

/** A window that can remember nothing would show them at each start. */
function wasSeen(): boolean {
  try {
    return localStorage.getItem(LAST_SEEN_KEY) === APP_VERSION
  } catch {
    return true
  }
}

function rememberSeen(version: string): void {
  try {
    localStorage.setItem(LAST_SEEN_KEY, version)
  } catch {
    // They are closed all the same.
  }
}
