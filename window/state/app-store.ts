import { create } from 'zustand'
import type { AppStateSnapshot } from '#shared/app-state.ts'
import type { DayKey } from '#shared/day-key.ts'

/** The page's copy of the main process's app state, and two dates that several screens share. */
interface AppStore extends AppStateSnapshot {
  /** False until the first app state has arrived or its request has failed. */
  isInitialized: boolean
  /** The day that the journal page opens if the URL contains no date. */
  selectedJournalDate: DayKey | null
  /** The month that the calendar showed last, as an index into all its months. Null means the current month. */
  journalCalendarMonth: number | null

  updateFromMainProcess(snapshot: AppStateSnapshot): void
  setInitialized(): void
  setSelectedJournalDate(date: DayKey): void
  setJournalCalendarMonth(month: number | null): void
}

export const useAppStore = create<AppStore>()((set) => ({
  appState: 'BLOCKED_REQUIRES_INTERNET',
  serviceStatus: { hasInternet: false, isSupabaseAvailable: false },
  capabilities: { canUseAuth: false, canUseOnboarding: false, canUseSync: false, canUseAI: false },
  availabilityReason: 'offline',
  user: null,
  journalUpdate: { status: 'pending', processed: 0 },
  isInitialized: false,
  selectedJournalDate: null,
  journalCalendarMonth: null,

  updateFromMainProcess: (snapshot) => set({ ...snapshot, isInitialized: true }),
  setInitialized: () => set({ isInitialized: true }),
  setSelectedJournalDate: (selectedJournalDate) => set({ selectedJournalDate }),
  setJournalCalendarMonth: (journalCalendarMonth) => set({ journalCalendarMonth }),
}))
