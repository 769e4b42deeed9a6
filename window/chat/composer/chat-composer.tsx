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
import { ComposerEditorView } from './composer-editor-view.tsx'
import { handleComposerKeyDown } from './composer-keys.ts'
import { readComposerMarkdown } from './composer-markdown.ts'
import { findSourceProblem } from './find-source-problem.ts'
import { MentionContext } from './mention-chip.tsx'
import { MentionMenu } from './mention-menu.tsx'
import type { MentionSuggestion } from './mention-search.ts'
import { useComposerEditor } from './use-composer-editor.ts'
import { useTypingRedirect } from './use-typing-redirect.ts'

export interface ChatComposerProps {
  settings: ChatSettings
  /** Undefined for a reflection that hasn't been started yet. */
  reflectionId?: string | undefined
  /** The day to which the reflection belongs. The entry of this day is the first suggestion in the "@" menu. */
  contextEntryDate?: DayKey | undefined
  /** The message as Markdown. The parent component stores it, and may replace it at any time. */
  value: string
  onValueChange: (text: string) => void
  /**
   * Returns false if the message could not be sent. It then stays in the composer, and the parent component shows the
   * error.
   */
  onSubmit: (text: string) => Promise<boolean>
  /** Whether a message is being sent or a reply is being written. No message can be sent then. */
  isBusy: boolean
  isReadOnly?: boolean
  /** Stops the running reply. */
  onStop?: (() => void) | undefined
  placeholder?: string
  autoFocus?: boolean
  /**
   * If given, the cursor moves to the end of the message when the composer appears, and whenever this number changes.
   */
  focusTrigger?: number | undefined
  /** Shown above the text field, as a part of the composer. */
  topAccessory?: ReactNode
}

/** The form in which the user writes and sends a message, with the settings of the reflection. */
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
  const textarea = useRef<HTMLTextAreaElement>(null)
  const suggestions = useRef<MentionSuggestion[]>([])
  const [error, setError] = useState<string | null>(null)

  const updateText = (text: string) => {
    setError(null)
    onValueChange(text)
  }
  const { editor, focusEnd, appendText } = useComposerEditor({
    textarea,
    value,
    onValueChange: updateText,
    placeholder,
    labelId,
    helpId,
  })

  const { isSubmitting, submit } = useSingleSubmission()
  const isEditable = !isReadOnly && !isSubmitting
  const focus = useFocusRestoration(isEditable, focusEnd)
  useTypingRedirect({ composer: focus.form, isEditable, focusEnd, appendText })
  const isDisabled = isBusy || !isEditable
  const areMentionsActive = journalMemoryEnabled && isEditable
  const canAddMentions = areMentionsActive && !isBusy

  useEffect(() => {
    if (focusTrigger !== undefined) focusEnd()
  }, [focusTrigger, focusEnd])
  useEffortCorrection(settings)

  const send = () => {
    if (!editor || isDisabled) return
    const markdown = readComposerMarkdown(editor)
    const message = (journalMemoryEnabled ? markdown : stripReflectionContextLinks(markdown)).trim()
    if (!message) return
    focus.rememberFocus()
    void submit(async () => {
      setError(null)
      const sourceProblem = journalMemoryEnabled ? await findSourceProblem(message, reflectionId) : null
      if (sourceProblem) return setError(sourceProblem)
      if ((await onSubmit(message)) && readComposerMarkdown(editor) === markdown) onValueChange('')
    })
  }

  const mentionContext = useMemo(
    () => ({ enabled: areMentionsActive, locked: !isEditable, reflectionId }),
    [areMentionsActive, isEditable, reflectionId],
  )
  const mentionMenu = useMemo(
    () =>
      canAddMentions && (
        <MentionMenu
          reflectionId={reflectionId}
          contextEntryDate={contextEntryDate}
          onSuggestionsChange={(newSuggestions) => {
            suggestions.current = newSuggestions
          }}
        />
      ),
    [canAddMentions, reflectionId, contextEntryDate],
  )

  return (
    <form
      ref={focus.form}
      onSubmit={(event: FormEvent) => {
        event.preventDefault()
        if (event.target === event.currentTarget) send() // React also calls this for the form in the persona dialog
      }}
      className={cn(Boolean(topAccessory) && 'rounded-[1.25rem] bg-desk')}
    >
      {topAccessory}
      <div className="rounded-[1.25rem] bg-raised shadow-float">
        <span id={labelId} className="sr-only">
          Message
        </span>
        <div
          onFocusCapture={focus.rememberFocus}
          onBlurCapture={focus.handleBlur}
          onKeyDownCapture={(event: KeyboardEvent) =>
            editor && handleComposerKeyDown(event, { editor, suggestions: suggestions.current, send })
          }
        >
          {editor ? (
            <MentionContext value={mentionContext}>
              <ComposerEditorView editor={editor} editable={isEditable}>
                {mentionMenu}
              </ComposerEditorView>
            </MentionContext>
          ) : (
            <textarea
              ref={textarea}
              // biome-ignore lint/a11y/noAutofocus: a user who opens a reflection wants to write.
              autoFocus={autoFocus}
              aria-labelledby={labelId}
              aria-describedby={helpId}
              rows={1}
              placeholder={placeholder}
              readOnly={!isEditable}
              value={value}
              onChange={(event) => updateText(event.target.value)}
              className={cn(
                'block field-sizing-content max-h-60 min-h-14 w-full resize-none px-5 pt-4 text-read outline-none placeholder:text-ink-faint',
                // Hide the text if it contains links to the journal. The `textarea` would show their URLs until the
                // editor is ready.
                value.includes(REFLECTION_CONTEXT_LINK_PREFIX) && 'text-transparent',
              )}
            />
          )}
        </div>
        <p id={helpId} className="sr-only">
          Press Enter to send from normal text. In headings and lists, Enter creates the next block. Press Command or
          Control plus Enter to send from any block. Shift plus Enter creates a line break. Select text to format it.
          {canAddMentions && ' Type @ to add journal context.'}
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
          <ChatSettingsMenu {...settings} disabled={isDisabled} />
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
              disabled={!editor || isDisabled || !value.trim()}
            >
              <ArrowUp className="size-4.25 stroke-[2.25]" />
            </Button>
          )}
        </div>
      </div>
    </form>
  )
}

/** Sends one message at a time. While a message is being sent, further calls are ignored. */
function useSingleSubmission() {
  const isRunning = useRef(false)
  const [isSubmitting, setSubmitting] = useState(false)
  const submit = async (sendMessage: () => Promise<void>) => {
    if (isRunning.current) return
    isRunning.current = true
    setSubmitting(true)
    await sendMessage().finally(() => {
      isRunning.current = false
      setSubmitting(false)
    })
  }
  return { isSubmitting, submit }
}

/**
 * Gives the focus back to the composer when it becomes editable again, for example after a message has been sent. Does
 * nothing if the user has focused something else in the meantime.
 */
function useFocusRestoration(isEditable: boolean, focusEnd: () => void) {
  const form = useRef<HTMLFormElement>(null)
  const hadFocus = useRef(false)
  useEffect(() => {
    if (isEditable && hadFocus.current && form.current && canTakeFocus(form.current)) focusEnd()
  }, [isEditable, focusEnd])
  return {
    form,
    rememberFocus: () => {
      hadFocus.current = true
    },
    handleBlur: ({ relatedTarget: newlyFocusedElement }: FocusEvent) => {
      if (newlyFocusedElement) hadFocus.current = false
    },
  }
}

/** Returns whether the form can take the focus without taking it from another part of the page. */
function canTakeFocus(form: HTMLFormElement): boolean {
  const { activeElement } = document
  if (!activeElement) return false
  const isNothingFocused = activeElement.contains(form) // it is then the body, or a dialog around the form
  return isNothingFocused || form.contains(activeElement)
}

function useEffortCorrection({ model, reasoningEffort, setReasoningEffort }: ChatSettings) {
  useEffect(() => {
    const supportedEffort = normalizeReflectReasoningEffort(model, reasoningEffort)
    if (supportedEffort !== reasoningEffort) setReasoningEffort(supportedEffort)
  }, [model, reasoningEffort, setReasoningEffort])
}
