import { useRouter } from '@tanstack/react-router'
import { useCallback, useEffect, useState } from 'react'
import type { SettingsSection } from '../search-params.ts'
import { useAppStore } from '../state/app-store.ts'
import { AccountSection } from './account-section.tsx'
import { AnalysisSection } from './analysis-section.tsx'
import { remoteUnavailableReason, syncUnavailableReason } from './availability.tsx'
import { DataSection } from './data-section.tsx'
import { DevelopmentSection } from './development-section.tsx'
import { GeneralSection } from './general-section.tsx'
import { SecuritySection } from './security-section.tsx'
import { SettingsSidebar, settingsSectionTitle } from './settings-sidebar.tsx'

export function SettingsPage({ initialSection }: { initialSection: SettingsSection | undefined }) {
  const [section, setSection] = useState<SettingsSection>('general')
  const goBack = useGoBack()
  useEffect(() => {
    setSection(initialSection && (initialSection !== 'development' || isDev) ? initialSection : 'general')
  }, [initialSection])
  useEscapeKey(goBack)

  return (
    <div className="flex h-full max-lg:flex-col max-lg:pt-(--notice-room)">
      <SettingsSidebar activeSection={section} onSelectSection={setSection} onBack={goBack} />
      <main
        // The key makes React create a new element for each section. Otherwise, a section would keep the scroll
        // position of the previous one.
        key={section}
        className="min-h-0 min-w-0 flex-1 overflow-y-auto border-line bg-page [scrollbar-gutter:stable] max-lg:border-t lg:rounded-l-sheet lg:border-l lg:pt-(--notice-room)"
      >
        <div className="mx-auto max-w-page px-8 pt-[4.25rem] pb-24 max-lg:pt-8">
          <h1 className="sr-only">Settings</h1>
          <h2 className="font-book text-h1 text-ink">{settingsSectionTitle(section)}</h2>
          <SectionBody section={section} />
        </div>
      </main>
    </div>
  )
}

function SectionBody({ section }: { section: SettingsSection }) {
  const remoteReason = useAppStore(remoteUnavailableReason)
  const syncReason = useAppStore(syncUnavailableReason)
  switch (section) {
    case 'general':
      return <GeneralSection />
    case 'security':
      return <SecuritySection remoteReason={remoteReason} />
    case 'analysis':
      return <AnalysisSection />
    case 'data':
      return <DataSection syncReason={syncReason} />
    case 'account':
      return <AccountSection remoteReason={remoteReason} />
    case 'development':
      return isDev && <DevelopmentSection />
  }
}

function useGoBack(): () => void {
  const router = useRouter()
  return useCallback(() => {
    if (router.history.canGoBack()) router.history.back()
    else void router.navigate({ to: '/home', replace: true })
  }, [router])
}

/** Calls `onEscape` when the user presses Escape, unless this press has already closed a menu or dialog. */
function useEscapeKey(onEscape: () => void): void {
  useEffect(() => {
    const handleKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.repeat || event.defaultPrevented || event.isComposing) return
      event.preventDefault()
      onEscape()
    }
    window.addEventListener('keydown', handleKeyDown)
    return () => window.removeEventListener('keydown', handleKeyDown)
  }, [onEscape])
}
