import { ArrowUp, Square } from 'lucide-react'
import { type FormEvent, type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { Button } from '../../ui/button.tsx'
import type { ChatSettings } from '../chat-settings.ts'
import { ChatSettingsMenu } from './chat-settings-menu.tsx'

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
  const [isSubmitting, setSubmitting] = useState(false)
  const field = useRef<HTMLTextAreaElement>(null)
  const isHeld = isBusy || isReadOnly || isSubmitting

  useEffect(() => {
    if (focusTrigger !== undefined) field.current?.focus()
  }, [focusTrigger])

  const send = async (event?: FormEvent) => {
    event?.preventDefault()
    const text = value.trim()
    if (!text || isHeld) return
    setSubmitting(true)
    if (await onSubmit(text).finally(() => setSubmitting(false))) onValueChange('')
    field.current?.focus()
  }
  const sendWithEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    void send()
  }

  return (
    <form onSubmit={send} className="rounded-[1.25rem] bg-raised shadow-float">
      {topAccessory}
      <textarea
        ref={field}
        // biome-ignore lint/a11y/noAutofocus: who opens a reflection wants to write.
        autoFocus={autoFocus}
        aria-label="Message"
        rows={1}
        placeholder={placeholder}
        readOnly={isReadOnly || isSubmitting}
        value={value}
        onChange={(event) => onValueChange(event.target.value)}
        onKeyDown={sendWithEnter}
        className="block field-sizing-content max-h-60 min-h-14 w-full resize-none px-5 pt-4 text-read outline-none placeholder:text-ink-faint"
      />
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
            disabled={isHeld || !value.trim()}
          >
            <ArrowUp />
          </Button>
        )}
      </div>
    </form>
  )
}
