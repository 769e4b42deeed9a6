/*
 * Renders the settings button of the composer with its dropdown, and the persona dialog that the
 * dropdown opens. Current values and setters arrive as props: a choice calls a setter, and the
 * menu shows the new value once it comes back through the props. Local state covers just the open
 * dialog and a memory change in progress. Beside the menu, a hook compares the reflection's
 * persona with the loaded list and selects the default one when the persona is confirmed missing.
 */
import { SlidersHorizontal } from 'lucide-react'
import { memo, useEffect, useEffectEvent, useState } from 'react'
import { getModelConfig, TINFOIL_REFLECT_MODELS } from '#shared/models.ts'
import { DEFAULT_REFLECTION_PERSONA_ID } from '#shared/reflection-personas.ts'
import { useIsConfirmedMissing } from '../../data/confirmed-missing.ts'
import { usePersonas } from '../../data/personas.ts'
import { Button } from '../../ui/button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuSwitchItem,
  DropdownMenuTrigger,
} from '../../ui/dropdown-menu.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip.tsx'
import type { ChatSettings } from '../chat-settings.ts'
import { getEffortLabel, ModelReasoningMenu } from './model-reasoning-menu.tsx'
import { PersonaDialog } from './persona-dialog.tsx'

/**
 * The composer spreads its settings into separate props, so `memo` compares them one by one. A new
 * settings object with unchanged values causes no render, but a setter with a new identity does.
 */
interface ChatSettingsMenuProps extends ChatSettings {
  /**
   * True while a message is being sent, a reply is being written or the composer is read-only.
   */
  disabled: boolean
}

/**
 * The menu with the settings of a reflection. The parent component saves them, and shows an error if that fails. `memo`
 * avoids rendering the menu for each typed character.
 */
export const ChatSettingsMenu = memo(function ChatSettingsMenu({ disabled, ...settings }: ChatSettingsMenuProps) {
  const { personaId, setPersona, journalMemoryEnabled, setJournalMemoryEnabled, model, reasoningEffort } = settings
  const [isPersonaDialogOpen, setPersonaDialogOpen] = useState(false)
  // Disables the button and the memory switch until the save settles, so that a second toggle
  // can't overlap the first.
  const [isSavingMemory, setSavingMemory] = useState(false)
  const { personas } = usePersonas()
  // With personas a and b and a `personaId` of c, the menu shows a, without saving that choice. An
  // empty list gives undefined, hence the optional chaining and the default ID below.
  const persona = personas.find(({ id }) => id === personaId) ?? personas[0]
  useReplaceDeletedPersona(settings)

  const changeJournalMemory = async (isEnabled: boolean) => {
    setSavingMemory(true)
    // Without the `catch`, a failed save would skip the next line and leave the menu disabled.
    await setJournalMemoryEnabled(isEnabled).catch(() => {})
    setSavingMemory(false)
  }
  const choosePersona = (id: string) => void setPersona(id).catch(() => {})

  return (
    <>
      <DropdownMenu>
        <Tooltip>
          <TooltipTrigger
            render={
              <DropdownMenuTrigger asChild>
                <Button
                  variant="ghost"
                  size="icon"
                  aria-label="Chat settings"
                  disabled={disabled || isSavingMemory}
                  className="data-popup-open:bg-hover data-popup-open:text-ink"
                >
                  <SlidersHorizontal />
                </Button>
              </DropdownMenuTrigger>
            }
          />
          <TooltipContent>Chat settings</TooltipContent>
        </Tooltip>
        <DropdownMenuContent side="top" sideOffset={8} className="w-80 max-w-[calc(100vw-2rem)]">
          <DropdownMenuSwitchItem
            checked={journalMemoryEnabled}
            disabled={disabled || isSavingMemory}
            onCheckedChange={(isEnabled) => void changeJournalMemory(isEnabled)}
          >
            Use memory
          </DropdownMenuSwitchItem>
          <DropdownMenuSeparator />
          <DropdownMenuSub>
            <DropdownMenuSubTrigger selectedValue={persona?.name}>Persona</DropdownMenuSubTrigger>
            <DropdownMenuSubContent className="max-w-72">
              <DropdownMenuRadioGroup value={persona?.id} onValueChange={choosePersona}>
                {personas.map(({ id, name }) => (
                  <DropdownMenuRadioItem key={id} value={id} closeOnClick>
                    <bdi className="truncate">{name}</bdi>
                  </DropdownMenuRadioItem>
                ))}
              </DropdownMenuRadioGroup>
              <DropdownMenuSeparator />
              <DropdownMenuItem onClick={() => setPersonaDialogOpen(true)}>Manage personas</DropdownMenuItem>
            </DropdownMenuSubContent>
          </DropdownMenuSub>
          {TINFOIL_REFLECT_MODELS.length > 1 && (
            <ModelReasoningMenu {...settings} section="model">
              <DropdownMenuSubTrigger selectedValue={getModelConfig(model)?.label ?? model}>
                Model
              </DropdownMenuSubTrigger>
            </ModelReasoningMenu>
          )}
          <ModelReasoningMenu {...settings} section="reasoning">
            <DropdownMenuSubTrigger selectedValue={getEffortLabel(model, reasoningEffort)}>
              Reasoning effort
            </DropdownMenuSubTrigger>
          </ModelReasoningMenu>
        </DropdownMenuContent>
      </DropdownMenu>
      <PersonaDialog
        open={isPersonaDialogOpen}
        onOpenChange={setPersonaDialogOpen}
        selectedPersonaId={persona?.id ?? DEFAULT_REFLECTION_PERSONA_ID}
        onPersonaChange={setPersona}
        onCreated={choosePersona}
      />
    </>
  )
})

/** Chooses the default persona if the persona of the reflection has been deleted. */
function useReplaceDeletedPersona({ personaId, setPersona }: ChatSettings) {
  const { personas, isSuccess, refetch } = usePersonas()
  // Before the list has loaded, an existing persona could look missing, so `isSuccess` must come
  // first.
  const isMissing = isSuccess && !personas.some(({ id }) => id === personaId)
  // Absence from the current list isn't enough to replace the persona. The hook also receives
  // `refetch`, and its answer decides.
  const isDeleted = useIsConfirmedMissing({ refetch }, isMissing)
  // The effect event reads the latest `setPersona` without making it a dependency. The effect
  // therefore runs when `isDeleted` changes, not when the setter does, and a failed save isn't
  // repeated on the next render.
  const selectDefaultPersona = useEffectEvent(() => void setPersona(DEFAULT_REFLECTION_PERSONA_ID).catch(() => {}))
  useEffect(() => {
    if (isDeleted) selectDefaultPersona()
  }, [isDeleted])
}
