import { usePortalElement } from '@blocknote/react'
import { createContext, useContext, useRef, useState } from 'react'
import { parseReflectionContextHref } from '#shared/reflection-context-links.ts'
import type { ReflectionContextPreview } from '#shared/reflection-turn.ts'
import { Button } from '../../ui/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx'
import { sourceKindIcons, sourceKindLabels } from '../source-links.tsx'

interface MentionContextValue {
  /** Whether the AI will read the mentioned items. If not, their previews aren't shown. */
  enabled: boolean
  /** Whether the message can't be edited now. */
  locked: boolean
  reflectionId: string | undefined
}

/** Passes the state of the composer to the mentions in its message. */
export const MentionContext = createContext<MentionContextValue>({
  enabled: false,
  locked: false,
  reflectionId: undefined,
})

interface MentionChipProps {
  href: string
  title: string
  onRemove: () => void
}

export function MentionChip({ href, title, onRemove }: MentionChipProps) {
  const { enabled, locked, reflectionId } = useContext(MentionContext)
  const [preview, setPreview] = useState<SourcePreview>('loading')
  const portalElement = usePortalElement()
  const chip = useRef<HTMLButtonElement>(null)
  const source = parseReflectionContextHref(href)
  if (!source) return title
  const Icon = sourceKindIcons[source.kind]

  const loadPreview = async () => {
    setPreview('loading')
    const loadedPreview = await reflect.previewContext({ href, reflectionId }).catch(() => null)
    setPreview(loadedPreview ?? 'unavailable')
  }

  return (
    <Popover
      onOpenChange={(isOpen, { reason }) => {
        if (isOpen && enabled) void loadPreview()
        // Return the focus to the text. Otherwise, a dialog around the composer would take it when the popover closes.
        if (reason === 'escape-key') chip.current?.closest<HTMLElement>('[contenteditable=true]')?.focus()
      }}
    >
      <PopoverTrigger
        ref={chip}
        type="button"
        contentEditable={false}
        disabled={locked}
        aria-label={`${sourceKindLabels[source.kind]}: ${title}`}
        // Clicking a mention must not move the cursor.
        onMouseDown={(event) => event.preventDefault()}
        className="inline-flex max-w-64 items-baseline rounded-mark align-bottom font-medium text-link hover:bg-pen-wash data-popup-open:bg-pen-wash"
      >
        <Icon aria-hidden className="mr-1 size-[0.9em] shrink-0 self-center" />
        <bdi className="truncate">{title}</bdi>
      </PopoverTrigger>
      <PopoverContent container={portalElement} side="top" align="start" className="grid justify-items-start gap-2 p-3">
        {enabled && <PreviewText preview={preview} />}
        <Button variant="outline" size="sm" onClick={onRemove}>
          Remove
        </Button>
      </PopoverContent>
    </Popover>
  )
}

type SourcePreview = ReflectionContextPreview | 'loading' | 'unavailable'

function PreviewText({ preview }: { preview: SourcePreview }) {
  if (preview === 'loading') return <p className="text-label text-ink-faint">Loading…</p>
  if (preview === 'unavailable') return <p className="text-label text-ink-faint">Source unavailable.</p>
  return (
    <>
      <p className="max-h-40 w-full overflow-y-auto text-label wrap-anywhere whitespace-pre-wrap text-ink-soft">
        {preview.content || 'This source has no written text.'}
      </p>
      {preview.truncated && <p className="text-note text-ink-faint">Orvale will use this excerpt.</p>}
    </>
  )
}
