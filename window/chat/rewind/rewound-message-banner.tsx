import { ChevronDown, Undo2 } from 'lucide-react'
import { useId, useState } from 'react'
import { momentMarkdownToPlainText } from '#shared/moment-markdown.ts'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'

interface RewoundMessageBannerProps {
  content: string
  onRestore: () => void
  isBusy?: boolean
}

/** Shows the original text of the prompt that the user is editing in the composer below. */
export function RewoundMessageBanner({ content, onRestore, isBusy = false }: RewoundMessageBannerProps) {
  const [isExpanded, setExpanded] = useState(false)
  const bodyId = useId()
  const text = momentMarkdownToPlainText(content)
  return (
    <div className="px-2.5 py-1.5 text-label text-ink-soft">
      <div className="flex items-center gap-2">
        <button
          type="button"
          aria-label={isExpanded ? 'Collapse rewound message' : 'Expand rewound message'}
          aria-expanded={isExpanded}
          aria-controls={bodyId}
          onClick={() => setExpanded(!isExpanded)}
          className="flex h-7 min-w-0 flex-1 items-center gap-2 rounded-control px-2 text-left transition-colors hover:bg-hover hover:text-ink"
        >
          <Undo2 className="size-4 shrink-0 text-ink-faint" />
          <span className="shrink-0 font-medium text-ink">Rewound message</span>
          <bdi className="min-w-0 flex-1 truncate @max-md:invisible">{!isExpanded && text}</bdi>
          <ChevronDown
            className={cn('size-3.5 shrink-0 text-ink-faint transition-transform', isExpanded && 'rotate-180')}
          />
        </button>
        <Button variant="outline" size="sm" disabled={isBusy} onClick={onRestore}>
          Restore message
        </Button>
      </div>
      <p id={bodyId} hidden={!isExpanded} className="max-h-40 overflow-y-auto px-2 pt-1 pb-1.5 wrap-anywhere">
        {text}
      </p>
    </div>
  )
}
