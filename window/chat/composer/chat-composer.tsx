import { ArrowUp, Square } from 'lucide-react'
import {
  type FocusEvent,
  type FormEvent,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useId,
  useMemo,
  useRef,
  useState,
} from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { normalizeReflectReasoningEffort } from '#shared/models.ts'
import { REFLECTION_CONTEXT_LINK_PREFIX, stripReflectionContextLinks } from '#shared/reflection-context-links.ts'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import type { ChatSettings } from '../chat-settings.ts'
import { ChatSettingsMenu } from './chat-settings-menu.tsx'
import { handleComposerKeyDown } from './composer-keys.ts'
import { readComposerMarkdown } from './composer-markdown.ts'
import { ComposerSurface } from './composer-surface.tsx'
import { MentionContext } from './mention-chip.tsx'
import { MentionMenu } from './mention-menu.tsx'
import type { MentionSuggestion } from './mention-search.ts'
import { findSourceProblem } from './source-check.ts'
import { useStrayLetters } from './stray-letters.ts'
import { useComposerEditor } from './use-composer-editor.ts'

export interface ChatComposerProps {
  settings: ChatSettings
  /** The reflection that is written in; none while it is yet to be begun. */
  reflectionId?: string | undefined
  /** The day that the reflection belongs to, whose entry is the first source on offer. */
  contextEntryDate?: DayKey | undefined
  /** The message as Markdown. It belongs to the owner, who may replace it at any time. */
  value: string
  onValueChange: (text: string) => void
  /** Answers false when the message was not sent, which then stays. The owner says why. */
  onSubmit: (text: string) => Promise<boolean>
  /** A reply is on its way, or the owner is at work with the last message. */
  isBusy: boolean
  isReadOnly?: boolean
  /** Ends the running reply. */
  onStop?: (() => void) | undefined
  placeholder?: string
  autoFocus?: boolean
  /** While given, each change of it puts the cursor at the end of the message, and so does the first showing. */
  focusTrigger?: number | undefined
  /** Shown above the field, inside one frame with it. */
  topAccessory?: ReactNode
}

/** Where a message is written, in every reflection. */
export function ChatComposer({
  settings,
  reflectionId,
  contextEntryDate,
  value,
  onValueChange,
  onSubmit,
  isBusy,
  isReadOnly = false,
  onStop,
  placeholder = 'Ask Orvale',
  autoFocus = false,
  focusTrigger,
  topAccessory,
}: ChatComposerProps) {
  const { journalMemoryEnabled } = settings
  const [labelId, helpId] = [useId(), useId()]
  const plainField = useRef<HTMLTextAreaElement>(null)
  const suggestions = useRef<MentionSuggestion[]>([])
  const [error, setError] = useState<string | null>(null)

  const change = (text: string) => {
    setError(null)
    onValueChange(text)
  }
  const { editor, focusEnd, typeAtEnd } = useComposerEditor({
    plainField,
    value,
    onValueChange: change,
    placeholder,
    labelId,
    helpId,
  })

  const { isSubmitting, submit } = useSubmission()
  const isEditable = !isReadOnly && !isSubmitting
  const focus = useReturningFocus(isEditable, focusEnd)
  useStrayLetters({ composer: focus.form, isEditable, focusEnd, typeAtEnd })
  const isHeld = isBusy || !isEditable
  const usesSources = journalMemoryEnabled && isEditable
  const canMention = usesSources && !isBusy

  useEffect(() => {
    if (focusTrigger !== undefined) focusEnd()
  }, [focusTrigger, focusEnd])
  useFittingEffort(settings)

  const send = () => {
    if (!editor || isHeld) return
    const written = readComposerMarkdown(editor)
    const message = (journalMemoryEnabled ? written : stripReflectionContextLinks(written)).trim()
    if (!message) return
    focus.bringBack()
    void submit(async () => {
      setError(null)
      const problem = journalMemoryEnabled ? await findSourceProblem(message, reflectionId) : null
      if (problem) return setError(problem)
      if ((await onSubmit(message)) && readComposerMarkdown(editor) === written) onValueChange('')
    })
  }

  const mentions = useMemo(
    () => ({ enabled: usesSources, locked: !isEditable, reflectionId }),
    [usesSources, isEditable, reflectionId],
  )
  const mentionMenu = useMemo(
    () =>
      canMention && (
        <MentionMenu
          reflectionId={reflectionId}
          contextEntryDate={contextEntryDate}
          onShown={(shown) => {
            suggestions.current = shown
          }}
        />
      ),
    [canMention, reflectionId, contextEntryDate],
  )

  return (
    <form
      ref={focus.form}
      onSubmit={(event: FormEvent) => {
        event.preventDefault()
        if (event.target === event.currentTarget) send() // not for a form in a dialog that was opened from here
      }}
      className={cn(Boolean(topAccessory) && 'rounded-[1.25rem] bg-desk')}
    >
      {topAccessory}
      <div className="rounded-[1.25rem] bg-raised shadow-float">
        <span id={labelId} className="sr-only">
          Message
        </span>
        <div
          onFocusCapture={focus.bringBack}
          onBlurCapture={focus.letGo}
          onKeyDownCapture={(event: KeyboardEvent) =>
            editor && handleComposerKeyDown(event, { editor, suggestions: suggestions.current, send })
          }
        >
          {editor ? (
            <MentionContext value={mentions}>
              <ComposerSurface editor={editor} editable={isEditable}>
                {mentionMenu}
              </ComposerSurface>
            </MentionContext>
          ) : (
            <textarea
              ref={plainField}
              // biome-ignore lint/a11y/noAutofocus: who opens a reflection wants to write.
              autoFocus={autoFocus}
              aria-labelledby={labelId}
              aria-describedby={helpId}
              rows={1}
              placeholder={placeholder}
              readOnly={!isEditable}
              value={value}
              onChange={(event) => change(event.target.value)}
              className={cn(
                'block field-sizing-content max-h-60 min-h-14 w-full resize-none px-5 pt-4 text-read outline-none placeholder:text-ink-faint',
                // For the blink of an eye nobody has to see the addresses of its sources.
                value.includes(REFLECTION_CONTEXT_LINK_PREFIX) && 'text-transparent',
              )}
            />
          )}
        </div>
        <p id={helpId} className="sr-only">
          Press Enter to send from normal text. In headings and lists, Enter creates the next block. Press Command or
          Control plus Enter to send from any block. Shift plus Enter creates a line break. Select text to format it.
          {canMention && ' Type @ to add journal context.'}
        </p>
        {error && (
          <p role="alert" className="px-5 pt-1 pb-2 text-label text-danger">
            {error}
          </p>
        )}
        {!journalMemoryEnabled && value.includes(REFLECTION_CONTEXT_LINK_PREFIX) && (
          <p className="px-5 pt-1 pb-2 text-label text-ink-faint">
            Journal memory is off. Mentions will be sent as plain text.
          </p>
        )}
        <div className="flex items-center justify-between px-2.5 pb-2.5">
          <ChatSettingsMenu {...settings} disabled={isHeld} />
          {isBusy && onStop ? (
            <Button size="icon" aria-label="Stop response" className="rounded-full" onClick={onStop}>
              <Square className="size-3 fill-current" />
            </Button>
          ) : (
            <Button
              type="submit"
              size="icon"
              aria-label="Send message"
              className="rounded-full"
              disabled={!editor || isHeld || !value.trim()}
            >
              <ArrowUp className="size-4.25 stroke-[2.25]" />
            </Button>
          )}
        </div>
      </div>
    </form>
  )
}

/** One message at a time. */
function useSubmission() {
  const isRunning = useRef(false)
  const [isSubmitting, setSubmitting] = useState(false)
  const submit = async (run: () => Promise<void>) => {
    if (isRunning.current) return
    isRunning.current = true
    setSubmitting(true)
    await run().finally(() => {
      isRunning.current = false
      setSubmitting(false)
    })
  }
  return { isSubmitting, submit }
}

/** A text that can't be changed for a moment loses the focus, and gets it back if nothing else has taken it. */
function useReturningFocus(isEditable: boolean, focusEnd: () => void) {
  const form = useRef<HTMLFormElement>(null)
  const isWanted = useRef(false)
  useEffect(() => {
    const [own, active] = [form.current, document.activeElement]
    if (!isEditable || !isWanted.current || !own || !active) return
    if (active.contains(own) || own.contains(active)) focusEnd()
  }, [isEditable, focusEnd])
  return {
    form,
    bringBack: () => {
      isWanted.current = true
    },
    letGo: ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget) isWanted.current = false
    },
  }
}

/** Not every model offers every effort. */
function useFittingEffort({ model, reasoningEffort, setReasoningEffort }: ChatSettings) {
  useEffect(() => {
    const fitting = normalizeReflectReasoningEffort(model, reasoningEffort)
    if (fitting !== reasoningEffort) setReasoningEffort(fitting)
  }, [model, reasoningEffort, setReasoningEffort])
}
