import { Check, Pencil, Plus, Trash2 } from 'lucide-react'
import { type FormEvent, type ReactNode, type RefObject, useEffect, useId, useRef, useState } from 'react'
import {
  REFLECTION_PERSONA_INSTRUCTIONS_MAX_LENGTH,
  REFLECTION_PERSONA_NAME_MAX_LENGTH,
  type ReflectionPersona,
} from '#shared/reflection-personas.ts'
import { useCreatePersona, useDeletePersona, usePersonas, useUpdatePersona } from '../../data/personas.ts'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialog.tsx'
import { fieldClassName, Input } from '../../ui/input.tsx'
import { Label } from '../../ui/label.tsx'

interface PersonaDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  selectedPersonaId: string
  onPersonaChange: (personaId: string) => Promise<void>
  onCreated: (personaId: string) => void
}

/** The dialog in which the user chooses, creates, edits and deletes personas. */
export function PersonaDialog({ open, onOpenChange, ...props }: PersonaDialogProps) {
  const hasUnsavedChanges = useRef(false)
  return (
    <Dialog
      open={open}
      onOpenChange={(isOpen, { reason, cancel }) => {
        // Don't close the dialog with Escape or a click outside it while the form has unsaved changes. A long text
        // could be lost by mistake. The buttons still close it.
        const mayBeMistake = reason === 'outside-press' || reason === 'escape-key'
        if (mayBeMistake && hasUnsavedChanges.current) cancel()
        else onOpenChange(isOpen)
      }}
    >
      <DialogContent className="max-w-lg">
        <PersonaViews {...props} hasUnsavedChanges={hasUnsavedChanges} onClose={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

type PersonaView =
  { name: 'list' } | { name: 'form'; persona?: ReflectionPersona } | { name: 'deletion'; persona: ReflectionPersona }

interface PersonaViewsProps extends Omit<PersonaDialogProps, 'open' | 'onOpenChange'> {
  hasUnsavedChanges: RefObject<boolean>
  onClose: () => void
}

/**
 * The content of the persona dialog. It is removed when the dialog closes, so the dialog always opens with the list of
 * personas.
 */
function PersonaViews({
  selectedPersonaId,
  onPersonaChange,
  onCreated,
  hasUnsavedChanges,
  onClose,
}: PersonaViewsProps) {
  const [view, setView] = useState<PersonaView>({ name: 'list' })
  const showList = () => setView({ name: 'list' })
  if (view.name === 'deletion') return <PersonaDeletion persona={view.persona} onDone={showList} />
  if (view.name === 'form') {
    return (
      <PersonaForm
        persona={view.persona}
        hasUnsavedChanges={hasUnsavedChanges}
        onBack={showList}
        onSaved={(createdId) => {
          if (!createdId) return showList()
          onCreated(createdId)
          onClose()
        }}
      />
    )
  }
  return (
    <PersonaList
      selectedId={selectedPersonaId}
      onChoose={async (id) => {
        await onPersonaChange(id)
        onClose()
      }}
      onShow={setView}
    />
  )
}

interface PersonaListProps {
  selectedId: string
  onChoose: (personaId: string) => Promise<void>
  onShow: (view: PersonaView) => void
}

function PersonaList({ selectedId, onChoose, onShow }: PersonaListProps) {
  const { personas } = usePersonas()
  const { error, run } = useActionWithError('Couldn’t change persona. Please try again.')
  return (
    <>
      <DialogHeader>
        <DialogTitle>Choose your persona</DialogTitle>
        <DialogDescription>
          Choose who you’d like to chat with, or create and manage your own personas.
        </DialogDescription>
      </DialogHeader>
      <ul className="-mx-2 grid max-h-[min(26rem,55vh)] gap-0.5 overflow-y-auto">
        {personas.map((persona) => {
          const { id, name, builtIn } = persona
          const isSelected = id === selectedId
          return (
            <li key={id} className="group flex items-center gap-0.5 rounded-control pr-1 hover:bg-hover">
              <button
                type="button"
                aria-pressed={isSelected}
                onClick={() => void run(() => onChoose(id))}
                className="flex h-10 min-w-0 flex-1 items-center gap-2.5 rounded-control px-2 text-left text-ui text-ink -outline-offset-2"
              >
                <Check className={cn('shrink-0 text-pen', !isSelected && 'invisible')} />
                <bdi className="truncate">{name}</bdi>
              </button>
              {!builtIn && (
                <>
                  <PersonaRowButton label={`Edit ${name}`} onClick={() => onShow({ name: 'form', persona })}>
                    <Pencil />
                  </PersonaRowButton>
                  <PersonaRowButton label={`Delete ${name}`} onClick={() => onShow({ name: 'deletion', persona })}>
                    <Trash2 />
                  </PersonaRowButton>
                </>
              )}
            </li>
          )
        })}
      </ul>
      <ErrorMessage>{error}</ErrorMessage>
      <DialogFooter>
        <Button variant="outline" onClick={() => onShow({ name: 'form' })}>
          <Plus /> Create persona
        </Button>
      </DialogFooter>
    </>
  )
}

interface PersonaRowButtonProps {
  label: string
  onClick: () => void
  children: ReactNode
}

function PersonaRowButton({ label, onClick, children }: PersonaRowButtonProps) {
  return (
    <Button variant="ghost" size="icon-sm" aria-label={label} onClick={onClick}>
      {children}
    </Button>
  )
}

interface PersonaFormProps {
  /** Undefined when a new persona is created. */
  persona: ReflectionPersona | undefined
  hasUnsavedChanges: RefObject<boolean>
  onBack: () => void
  onSaved: (createdId?: string) => void
}

function PersonaForm({ persona, hasUnsavedChanges, onBack, onSaved }: PersonaFormProps) {
  const id = useId()
  const [name, setName] = useState(persona?.name ?? '')
  const [instructions, setInstructions] = useState(persona?.instructions ?? '')
  const create = useCreatePersona()
  const update = useUpdatePersona()
  const { error, isRunning, run } = useActionWithError('Couldn’t save this persona. Please try again.')

  const isChanged = name !== (persona?.name ?? '') || instructions !== (persona?.instructions ?? '')
  useEffect(() => {
    hasUnsavedChanges.current = isChanged
    return () => {
      hasUnsavedChanges.current = false
    }
  }, [hasUnsavedChanges, isChanged])

  const texts = { name: name.trim(), instructions: instructions.trim() }
  const isValid =
    hasValidLength(texts.name, REFLECTION_PERSONA_NAME_MAX_LENGTH) &&
    hasValidLength(texts.instructions, REFLECTION_PERSONA_INSTRUCTIONS_MAX_LENGTH)

  const save = (event: FormEvent) => {
    event.preventDefault()
    if (!isValid) return
    void run(async () => {
      if (persona) {
        await update.mutateAsync({ id: persona.id, ...texts })
        onSaved()
      } else {
        const { id } = await create.mutateAsync(texts)
        onSaved(id)
      }
    })
  }
  return (
    <form onSubmit={save} className="grid gap-5">
      <DialogHeader>
        <DialogTitle>{persona ? `Edit ${persona.name}` : 'Create persona'}</DialogTitle>
        <DialogDescription>
          These instructions are added to Orvale’s chat prompt exactly as you write them.
        </DialogDescription>
      </DialogHeader>
      <div className="grid gap-1.5">
        <Label htmlFor={`${id}-name`}>Name</Label>
        <Input
          id={`${id}-name`}
          autoFocus
          maxLength={REFLECTION_PERSONA_NAME_MAX_LENGTH}
          placeholder="Thoughtful mentor"
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </div>
      <div className="grid gap-1.5">
        <Label htmlFor={`${id}-instructions`}>Instructions</Label>
        <textarea
          id={`${id}-instructions`}
          maxLength={REFLECTION_PERSONA_INSTRUCTIONS_MAX_LENGTH}
          placeholder="Describe how this persona should respond…"
          value={instructions}
          onChange={(event) => setInstructions(event.target.value)}
          className={cn(fieldClassName, 'h-48 max-h-[40vh] min-h-24 w-full resize-y px-3 py-2 focus:bg-raised')}
        />
        <p className="text-right text-note text-ink-faint tabular-nums">
          {instructions.length.toLocaleString()} / {REFLECTION_PERSONA_INSTRUCTIONS_MAX_LENGTH.toLocaleString()}
        </p>
      </div>
      <ErrorMessage>{error}</ErrorMessage>
      <DialogFooter>
        <Button variant="outline" onClick={onBack}>
          Back
        </Button>
        <Button type="submit" disabled={!isValid || isRunning}>
          {isRunning ? 'Saving…' : 'Save persona'}
        </Button>
      </DialogFooter>
    </form>
  )
}

const hasValidLength = (text: string, maxLength: number) => text.length > 0 && text.length <= maxLength

function PersonaDeletion({ persona, onDone }: { persona: ReflectionPersona; onDone: () => void }) {
  const deletion = useDeletePersona()
  const { error, isRunning, run } = useActionWithError('Couldn’t delete this persona. Nothing was changed.')
  return (
    <>
      <DialogHeader>
        <DialogTitle>Delete {persona.name}?</DialogTitle>
        <DialogDescription>
          Chats using this persona will switch to Default. Existing replies will not change.
        </DialogDescription>
      </DialogHeader>
      <ErrorMessage>{error}</ErrorMessage>
      <DialogFooter>
        <Button variant="outline" onClick={onDone}>
          Cancel
        </Button>
        <Button
          variant="destructive"
          disabled={isRunning}
          onClick={() =>
            void run(async () => {
              await deletion.mutateAsync(persona.id)
              onDone()
            })
          }
        >
          {isRunning ? 'Deleting…' : 'Delete persona'}
        </Button>
      </DialogFooter>
    </>
  )
}

/** Runs one action at a time. After an action has failed, `error` is the given message. */
function useActionWithError(errorMessage: string) {
  const [state, setState] = useState<'idle' | 'running' | 'failed'>('idle')
  const isRunning = state === 'running'
  const run = async (action: () => Promise<void>) => {
    if (isRunning) return
    setState('running')
    await action().then(
      () => setState('idle'),
      () => setState('failed'),
    )
  }
  return { error: state === 'failed' ? errorMessage : null, isRunning, run }
}

function ErrorMessage({ children }: { children: string | null }) {
  if (!children) return null
  return (
    <p role="alert" className="text-label text-danger">
      {children}
    </p>
  )
}
