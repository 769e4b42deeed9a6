import { ChevronLeft, ChevronRight } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useState } from 'react'
import type { EntryAttachmentReference } from '#shared/entries.ts'
import { useImage } from '../../data/images.ts'
import { cn } from '../../ui/cn.ts'

interface CalendarDayPhotosProps {
  images: EntryAttachmentReference[]
  /** Grows with each finished sync, which may have brought a photo that was missing. */
  availabilityRevision: number
  tabIndex: 0 | -1
  /** Whether pointer or keyboard can use the controls. */
  isReached: boolean
  label: string
  pictureClassName: string | undefined
}

/** Lies over a day's button, which still gets every click beside the controls. */
export function CalendarDayPhotos({
  images,
  availabilityRevision,
  tabIndex,
  isReached,
  label,
  pictureClassName,
}: CalendarDayPhotosProps) {
  const [index, setIndex] = useState(0)
  const image = images[index] ?? images[0]
  const { status, source } = useImage(image?.id, 'small', availabilityRevision)
  const isCarousel = images.length > 1
  const move = (step: number) => setIndex((current) => (current + step + images.length) % images.length)

  const pressKey = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return
    event.preventDefault()
    event.stopPropagation()
    move(event.key === 'ArrowLeft' ? -1 : 1)
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: no group of form fields.
    <div
      role="group"
      aria-label={label}
      aria-roledescription={isCarousel ? 'carousel' : undefined}
      onKeyDown={isCarousel ? pressKey : undefined}
      className="pointer-events-none absolute inset-[3px] overflow-hidden rounded-control bg-well"
    >
      {source ? (
        <img
          src={source}
          alt={image?.name.trim() || 'Journal photo'}
          className={cn('size-full object-cover dark:brightness-90', pictureClassName)}
        />
      ) : (
        // Not a word as long as it loads: thirty of them would flicker.
        <span
          title={status === 'unavailable' ? 'Photo unavailable on this device' : 'Loading photo'}
          className="absolute bottom-2 left-2 text-ink-faint text-note"
        >
          {status === 'unavailable' && 'Photo'}
        </span>
      )}
      {isCarousel && (
        <div className="absolute inset-x-1.5 bottom-1.5 z-20 flex flex-wrap items-center justify-end gap-0.5 text-note text-white">
          {isReached && (
            <>
              <PhotoButton label="Previous photo" tabIndex={tabIndex} onClick={() => move(-1)}>
                <ChevronLeft />
              </PhotoButton>
              <PhotoButton label="Next photo" tabIndex={tabIndex} onClick={() => move(1)}>
                <ChevronRight />
              </PhotoButton>
            </>
          )}
          <span
            aria-live="polite"
            className="grid h-6 place-items-center whitespace-nowrap rounded-full bg-black/55 px-2 tabular-nums"
          >
            <span className="sr-only">{`Photo ${index + 1} of ${images.length}`}</span>
            <span aria-hidden>{`${index + 1} / ${images.length}`}</span>
          </span>
        </div>
      )}
    </div>
  )
}

interface PhotoButtonProps {
  label: string
  tabIndex: 0 | -1
  onClick: () => void
  children: ReactNode
}

/** Shows itself to the pointer and to the keyboard. */
function PhotoButton({ label, ...props }: PhotoButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      className="pointer-events-auto grid size-6 place-items-center rounded-full bg-black/55 opacity-0 transition-opacity hover:bg-black/75 focus-visible:opacity-100 group-hover/day:opacity-100 [&_svg]:size-3.5"
      {...props}
    />
  )
}
