import {
  ArrowLeft,
  Database,
  FlaskConical,
  type LucideIcon,
  MessageCircleMore,
  ScanText,
  Shield,
  SlidersHorizontal,
  UserRound,
} from 'lucide-react'
import { COMMUNITY_URL } from '#config/environment.ts'
import { openInBrowser } from '../account/external-link.tsx'
import { sidebarRowClassName } from '../frame/sidebar/nav-list.tsx'
import type { SettingsSection } from '../search-params.ts'
import { Button } from '../ui/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../ui/tooltip.tsx'

interface SectionRow {
  key: SettingsSection
  label: string
  icon: LucideIcon
}

const settingsSections: SectionRow[] = [
  { key: 'general', label: 'General', icon: SlidersHorizontal },
  { key: 'security', label: 'Security', icon: Shield },
  { key: 'analysis', label: 'Analysis', icon: ScanText },
  { key: 'data', label: 'Data', icon: Database },
  { key: 'account', label: 'Account', icon: UserRound },
]
const developmentSection: SectionRow = { key: 'development', label: 'Development', icon: FlaskConical }

export const settingsSectionTitle = (section: SettingsSection) =>
  [...settingsSections, developmentSection].find(({ key }) => key === section)?.label

interface SettingsSidebarProps {
  activeSection: SettingsSection
  onSelectSection: (section: SettingsSection) => void
  onBack: () => void
}

export function SettingsSidebar({ activeSection, onSelectSection, onBack }: SettingsSidebarProps) {
  const renderSections = (sections: SectionRow[]) => (
    <div className="flex gap-0.5 max-lg:flex-wrap lg:flex-col">
      {sections.map(({ key, label, icon: Icon }) => (
        <button
          key={key}
          type="button"
          aria-current={key === activeSection ? 'page' : undefined}
          onClick={() => onSelectSection(key)}
          className={sidebarRowClassName(key === activeSection)}
        >
          <Icon />
          {label}
        </button>
      ))}
    </div>
  )
  return (
    <aside data-slot="sidebar" className="flex shrink-0 flex-col px-3 pb-3 select-none lg:w-sidebar">
      {/* Empty space, because the title bar covers the top of the sidebar. */}
      <div className="h-11 shrink-0 max-lg:h-8" />
      <button type="button" onClick={onBack} className={sidebarRowClassName()}>
        <ArrowLeft />
        Back to app
      </button>
      <nav aria-label="Settings sections" className="mt-5 flex gap-0.5 max-lg:mt-2 max-lg:flex-wrap lg:flex-col">
        {renderSections(settingsSections)}
        {globalThis.isDev && (
          <div className="border-line max-lg:ml-2 max-lg:border-l max-lg:pl-2 lg:mt-3 lg:border-t lg:pt-3">
            {renderSections([developmentSection])}
          </div>
        )}
      </nav>
      <div className="mt-auto max-lg:hidden">
        <Tooltip>
          <TooltipTrigger asChild>
            <Button
              variant="ghost"
              size="icon"
              aria-label="Join the Orvale Discord community"
              onClick={() => openInBrowser(COMMUNITY_URL)}
            >
              <MessageCircleMore />
            </Button>
          </TooltipTrigger>
          <TooltipContent side="top">Join the Orvale Discord community</TooltipContent>
        </Tooltip>
      </div>
    </aside>
  )
}
