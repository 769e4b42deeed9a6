import { SlidersHorizontal } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../ui/button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuSwitchItem,
  DropdownMenuTrigger,
} from '../../ui/dropdown-menu.tsx'
import type { ChatSettings } from '../chat-settings.ts'

interface ChatSettingsMenuProps extends ChatSettings {
  disabled: boolean
}

export function ChatSettingsMenu({ journalMemoryEnabled, setJournalMemoryEnabled, disabled }: ChatSettingsMenuProps) {
  const [isSaving, setSaving] = useState(false)
  const changeMemory = async (isEnabled: boolean) => {
    setSaving(true)
    await setJournalMemoryEnabled(isEnabled).catch(() => {}) // told by the owner
    setSaving(false)
  }
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="icon" aria-label="Chat settings" disabled={disabled || isSaving}>
          <SlidersHorizontal />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" sideOffset={8} className="w-80">
        <DropdownMenuSwitchItem
          checked={journalMemoryEnabled}
          disabled={disabled || isSaving}
          onCheckedChange={(isEnabled) => void changeMemory(isEnabled)}
        >
          Use memory
        </DropdownMenuSwitchItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
