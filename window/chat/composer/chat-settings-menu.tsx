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
import { effortLabel, ModelReasoningMenu } from './model-reasoning-menu.tsx'
import { PersonaDialog } from './persona-dialog.tsx'

interface ChatSettingsMenuProps extends ChatSettings {
  disabled: boolean
}

/**
 * Each choice goes to the owner of the reflection, who also says when one could not be kept. Not drawn again with each letter
 * of the message.
 */
export const ChatSettingsMenu = memo(function ChatSettingsMenu({ disabled, ...settings }: ChatSettingsMenuProps) {
  const { personaId, setPersona, journalMemoryEnabled, setJournalMemoryEnabled, model, reasoningEffort } = settings
  const [isManaging, setManaging] = useState(false)
  const [isSaving, setSaving] = useState(false)
  const { personas } = usePersonas()
  const persona = personas.find(({ id }) => id === personaId) ?? personas[0]
  useResetOfMissingPersona(settings)

  const changeMemory = async (isEnabled: boolean) => {
    setSaving(true)
    await setJournalMemoryEnabled(isEnabled).catch(() => {})
    setSaving(false)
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
                  disabled={disabled || isSaving}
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
            disabled={disabled || isSaving}
            onCheckedChange={(isEnabled) => void changeMemory(isEnabled)}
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
              <DropdownMenuItem onClick={() => setManaging(true)}>Manage personas</DropdownMenuItem>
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
            <DropdownMenuSubTrigger selectedValue={effortLabel(model, reasoningEffort)}>
              Reasoning effort
            </DropdownMenuSubTrigger>
          </ModelReasoningMenu>
        </DropdownMenuContent>
      </DropdownMenu>
      <PersonaDialog
        open={isManaging}
        onOpenChange={setManaging}
        selectedPersonaId={persona?.id ?? DEFAULT_REFLECTION_PERSONA_ID}
        onPersonaChange={setPersona}
        onCreated={choosePersona}
      />
    </>
  )
})

/** A reflection whose persona was deleted goes on with the default one. */
function useResetOfMissingPersona({ personaId, setPersona }: ChatSettings) {
  const { personas, isSuccess, refetch } = usePersonas()
  const isGone = useIsConfirmedMissing({ refetch }, isSuccess && !personas.some(({ id }) => id === personaId))
  const reset = useEffectEvent(() => void setPersona(DEFAULT_REFLECTION_PERSONA_ID).catch(() => {}))
  useEffect(() => {
    if (isGone) reset()
  }, [isGone])
}
