import { type CSSProperties, type ReactNode, useRef, useState } from 'react'
import type { ChapterGallery } from '#shared/chapter-gallery.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { useSceneGalleryOptions } from '../../data/chapters.ts'
import { Button } from '../../ui/button.tsx'
import { Carousel, CarouselContent, CarouselItem, useCarousel } from '../../ui/carousel.tsx'
import { cn } from '../../ui/cn.ts'
import { useIsNear } from '../../ui/use-is-near.ts'
import { ImageNotice, LazyAttachmentImage } from './attachment-image.tsx'
import { GalleryLightbox } from './gallery-lightbox.tsx'
import { SceneGalleryEditor } from './scene-gallery-editor.tsx'
import { formatShortDay, type GalleryItem, toGalleryItems } from './scene-images.ts'

/** Above this, images left to arrange themselves stand behind each other. */
const MAX_AUTOMATIC_GRID = 4
const SIGHT_MARGIN = 400

interface SceneGalleryProps {
  period: SynthesisPeriod
  /** The scene, or the saved choice that no scene shows. */
  targetId: string
  gallery: ChapterGallery
  title: string
}

/** The photographs of a section, and the way to choose others. */
export function SceneGallery({ period, targetId, gallery, title }: SceneGalleryProps) {
  const block = useRef<HTMLDivElement>(null)
  const isNear = useIsNear(block, SIGHT_MARGIN)
  const [wasNear, setWasNear] = useState(false)
  if (isNear && !wasNear) setWasNear(true)
  const [isEditing, setEditing] = useState(false)
  const editButton = useRef<HTMLButtonElement>(null)
  const [openIndex, setOpenIndex] = useState<number>()

  const options = useSceneGalleryOptions(period, targetId, wasNear || isEditing)
  const items = toGalleryItems(gallery.images, options.data?.images)
  const isCarousel =
    items.length > 1 &&
    (gallery.layout === 'carousel' || (gallery.layout === 'auto' && items.length > MAX_AUTOMATIC_GRID))
  const canEdit = items.length > 0 || Boolean(options.data?.images.length)

  const imageOf = (item: GalleryItem, index: number, frame: ImageFrame) => (
    <GalleryImage
      item={item}
      number={index + 1}
      frame={frame}
      isLoading={options.isPending || options.isFetching}
      onRetry={() => void options.refetch()}
      onOpen={() => setOpenIndex(index)}
    />
  )
  const edit = canEdit && (
    <Button
      ref={editButton}
      variant="ghost"
      size="sm"
      className="-mr-2.5 ml-auto text-ink-faint"
      onClick={() => setEditing(true)}
    >
      {items.length > 0 ? 'Edit images' : 'Add images'}
    </Button>
  )

  return (
    <div ref={block}>
      {isCarousel ? (
        <Carousel
          key={items.map(({ image }) => image.attachmentId).join()}
          aria-label={`Images for ${title}`}
          className="mt-10"
        >
          <CarouselContent>
            {items.map((item, index) => (
              <CarouselItem key={item.image.attachmentId}>{imageOf(item, index, 'slide')}</CarouselItem>
            ))}
          </CarouselContent>
          <GalleryCarouselControls>{edit}</GalleryCarouselControls>
        </Carousel>
      ) : (
        <>
          <div className={cn('mt-10 grid gap-x-3 gap-y-6 empty:hidden', items.length > 1 && 'grid-cols-2')}>
            {items.map((item, index) => {
              const frame = frameInGrid(items.length, index)
              return (
                <div key={item.image.attachmentId} className={cn('min-w-0', frame === 'wide' && 'col-span-2')}>
                  {imageOf(item, index, frame)}
                </div>
              )
            })}
          </div>
          <div className="mt-3 flex empty:hidden">{edit}</div>
        </>
      )}
      {options.isError && items.length === 0 && (
        <Button variant="ghost" size="sm" onClick={() => void options.refetch()}>
          Retry loading images
        </Button>
      )}
      <GalleryLightbox items={items} index={openIndex} onIndexChange={setOpenIndex} />
      {isEditing && (
        <SceneGalleryEditor
          {...{ period, targetId, gallery, title }}
          finalFocus={editButton}
          onClose={() => setEditing(false)}
        />
      )}
    </div>
  )
}

type ImageFrame = 'alone' | 'wide' | 'tile' | 'slide'

/** The first of three has a row of its own. */
function frameInGrid(count: number, index: number): ImageFrame {
  if (count === 1) return 'alone'
  return count === 3 && index === 0 ? 'wide' : 'tile'
}

interface GalleryImageProps {
  item: GalleryItem
  number: number
  frame: ImageFrame
  isLoading: boolean
  onRetry: () => void
  onOpen: () => void
}

function GalleryImage({ item: { image, details }, number, frame, isLoading, onRetry, onOpen }: GalleryImageProps) {
  const isCropped = frame === 'wide' || frame === 'tile'
  return (
    <figure>
      {/* The slides of a carousel are equally high, whatever the shape of their pictures. */}
      <div className={cn(frame === 'slide' && 'flex aspect-[4/3] items-end')}>
        <div
          className={cn('relative w-full rounded-picture bg-well', frame === 'wide' ? 'aspect-video' : 'aspect-[4/3]')}
          style={details && !isCropped ? ownShape(details) : undefined}
        >
          {details ? (
            <>
              <LazyAttachmentImage
                attachmentId={image.attachmentId}
                alt={details.name || details.momentTitle}
                isCropped={isCropped}
              />
              <button
                type="button"
                aria-label={`Open image ${number}: ${details.momentTitle}`}
                onClick={onOpen}
                className="absolute inset-0 rounded-[inherit]"
              />
            </>
          ) : (
            <ImageNotice
              isLoading={isLoading}
              failure="Image unavailable. It may still be syncing."
              onRetry={onRetry}
            />
          )}
        </div>
      </div>
      {/* Its line is there from the start, so that nothing below moves. */}
      <figcaption className="mt-2 h-4 truncate text-ink-faint text-note">
        {details && `${details.momentTitle} · ${formatShortDay(details.date)}`}
      </figcaption>
    </figure>
  )
}

/** The shape of the picture itself, within a frame of 4:3. */
function ownShape({ width, height }: { width: number; height: number }): CSSProperties {
  const ratio = width / height
  return { aspectRatio: ratio, width: `${Math.min(1, ratio / (4 / 3)) * 100}%` }
}

function GalleryCarouselControls({ children }: { children: ReactNode }) {
  const { scrollSnaps, selectedIndex, scrollPrev, scrollNext } = useCarousel()
  return (
    <div className="mt-3 flex items-center gap-1 text-ink-faint text-label">
      <Button
        variant="ghost"
        size="sm"
        className="-ml-2.5 text-ink-faint"
        disabled={selectedIndex === 0}
        onClick={scrollPrev}
      >
        Previous
      </Button>
      <span aria-live="polite" className="tabular-nums">
        {selectedIndex + 1} / {scrollSnaps.length}
      </span>
      <Button
        variant="ghost"
        size="sm"
        className="text-ink-faint"
        disabled={selectedIndex >= scrollSnaps.length - 1}
        onClick={scrollNext}
      >
        Next
      </Button>
      {children}
    </div>
  )
}
