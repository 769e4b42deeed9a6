import { ChevronLeft, ChevronRight } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useState } from 'react'
import type { EntryAttachmentReference } from '#shared/entries.ts'
import { useImage } from '../../data/images.ts'
import { cn } from '../../ui/cn.ts'

interface CalendarDayPhotosProps {
  images: EntryAttachmentReference[]
  /**
   * Increases after each sync cycle. An image that was missing is then read again, because sync may have downloaded it.
   */
  availabilityRevision: number
  tabIndex: 0 | -1
  /**
   * Whether to render the buttons of the carousel. They are only needed while the pointer is over the day, or while the
   * Tab key can reach it.
   */
  showsControls: boolean
  label: string
  imageClassName: string | undefined
}

/**
 * Shows the images of a day on top of the day's button. Clicks go through to that button, except on the carousel's own
 * buttons.
 */
export function CalendarDayPhotos({
  images,
  availabilityRevision,
  tabIndex,
  showsControls,
  label,
  imageClassName,
}: CalendarDayPhotosProps) {
  const [index, setIndex] = useState(0)
  const image = images[index] ?? images[0]
  const { status, source } = useImage(image?.id, 'small', availabilityRevision)
  const isCarousel = images.length > 1
  const moveBy = (step: number) => setIndex((current) => (current + step + images.length) % images.length)

  const handleKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return
    event.preventDefault()
    event.stopPropagation()
    moveBy(event.key === 'ArrowLeft' ? -1 : 1)
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for form fields.
    <div
      role="group"
      aria-label={label}
      aria-roledescription={isCarousel ? 'carousel' : undefined}
      onKeyDown={isCarousel ? handleKeyDown : undefined}
      className="pointer-events-none absolute inset-[3px] overflow-hidden rounded-control bg-well"
    >
      {source ? (
        <img
          src={source}
          alt={image?.name.trim() || 'Journal photo'}
          className={cn('size-full object-cover dark:brightness-90', imageClassName)}
        />
      ) : (
        // Show no text while the image loads. A month can have thirty images, and their texts would flicker.
        <span
          title={status === 'unavailable' ? 'Photo unavailable on this device' : 'Loading photo'}
          className="absolute bottom-2 left-2 text-ink-faint text-note"
        >
          {status === 'unavailable' && 'Photo'}
        </span>
      )}
      {isCarousel && (
        <div className="absolute inset-x-1.5 bottom-1.5 z-20 flex flex-wrap items-center justify-end gap-0.5 text-note text-white">
          {showsControls && (
            <>
              <CarouselButton label="Previous photo" tabIndex={tabIndex} onClick={() => moveBy(-1)}>
                <ChevronLeft />
              </CarouselButton>
              <CarouselButton label="Next photo" tabIndex={tabIndex} onClick={() => moveBy(1)}>
                <ChevronRight />
              </CarouselButton>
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

interface CarouselButtonProps {
  label: string
  tabIndex: 0 | -1
  onClick: () => void
  children: ReactNode
}

/** A button that is only visible while the pointer is over the day, or while the button has the keyboard focus. */
function CarouselButton({ label, ...props }: CarouselButtonProps) {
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
