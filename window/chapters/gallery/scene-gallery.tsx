/*
 * Shows one scene's images as a grid or a carousel, with a lightbox and an editor on top. The
 * saved gallery gives the ids and the order of the images, while names, dates and proportions come
 * from a query that starts when the container gets near the visible area or the editor opens.
 * `toGalleryItems` joins the two, and the joined list feeds the thumbnails and the lightbox, so an
 * index means the same image in both. Until details arrive, a thumbnail shows a placeholder of the
 * same frame, which keeps the layout stable.
 */
import { type CSSProperties, type ReactNode, useRef, useState } from 'react'
import type { ChapterGallery } from '#shared/chapter-gallery.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { useSceneGalleryOptions } from '../../data/chapters.ts'
import { useHasBeenTrue } from '../../state/use-has-been-true.ts'
import { Button } from '../../ui/button.tsx'
import { Carousel, CarouselContent, CarouselItem, useCarousel } from '../../ui/carousel.tsx'
import { cn } from '../../ui/cn.ts'
import { useIsNearViewport } from '../../ui/use-is-near-viewport.ts'
import { ImagePlaceholder, LazyAttachmentImage } from './attachment-image.tsx'
import { GalleryLightbox } from './gallery-lightbox.tsx'
import { SceneGalleryEditor } from './scene-gallery-editor.tsx'
import { formatShortDay, type GalleryItem, toGalleryItems } from './scene-images.ts'

/** With the layout "Automatic", a gallery with more images than this becomes a carousel. */
const MAX_IMAGES_IN_AUTOMATIC_GRID = 4
/** The gallery loads the dates and moments of its images when it is this close to the visible area. */
const LOADING_MARGIN_PX = 400

interface SceneGalleryProps {
  period: SynthesisPeriod
  /** The id of the scene, or of a saved gallery whose scene no longer exists. */
  targetId: string
  gallery: ChapterGallery
  title: string
}

/** The images of a scene, with a button for choosing others. */
export function SceneGallery({ period, targetId, gallery, title }: SceneGalleryProps) {
  const container = useRef<HTMLDivElement>(null)
  const hasBeenNearViewport = useHasBeenTrue(useIsNearViewport(container, LOADING_MARGIN_PX))
  const [isEditing, setEditing] = useState(false)
  // The editor receives this ref as `finalFocus`, so the edit button has to stay mounted while the
  // editor is open.
  const editButtonRef = useRef<HTMLButtonElement>(null)
  // An index into `items`, undefined until an image is opened. The lightbox gets the setter too,
  // so it can change the value itself.
  const [openIndex, setOpenIndex] = useState<number>()

  const options = useSceneGalleryOptions(period, targetId, hasBeenNearViewport || isEditing)
  // There is one item for each saved image, even while `options.data` is undefined. The number of
  // items, and with it the choice between grid and carousel, therefore doesn't change when the
  // details arrive.
  const items = toGalleryItems(gallery.images, options.data?.images)
  // The carousel is keyed by the joined attachment ids. If images are added, removed or reordered,
  // React mounts a new carousel instead of keeping a scroll position that belonged to the old
  // list.
  const isCarousel = shouldUseCarousel(gallery.layout, items.length)
  // A scene that already has images gets the button at once. An empty scene gets it when the
  // options have loaded and contain at least one candidate, because otherwise there would be
  // nothing to add.
  const canEdit = items.length > 0 || Boolean(options.data?.images.length)

  // Used by both layouts, so that they differ just in the frame. The lightbox needs the index from
  // 0, while the label that is read aloud counts from 1.
  const renderImage = (item: GalleryItem, index: number, frame: ImageFrame) => (
    <GalleryImage
      item={item}
      number={index + 1}
      frame={frame}
      isLoading={options.isPending || options.isFetching}
      onRetry={() => void options.refetch()}
      onOpen={() => setOpenIndex(index)}
    />
  )
  // This is `false` when editing isn't possible. React renders nothing for it, so the wrapper
  // below the grid is empty and `empty:hidden` removes its margin.
  const editButton = canEdit && (
    <Button
      ref={editButtonRef}
      variant="ghost"
      size="sm"
      className="-mr-2.5 ml-auto text-ink-faint"
      onClick={() => setEditing(true)}
    >
      {items.length > 0 ? 'Edit images' : 'Add images'}
    </Button>
  )

  return (
    <div ref={container}>
      {isCarousel ? (
        <Carousel
          key={items.map(({ image }) => image.attachmentId).join()}
          aria-label={`Images for ${title}`}
          className="mt-10"
        >
          <CarouselContent>
            {items.map((item, index) => (
              <CarouselItem key={item.image.attachmentId}>{renderImage(item, index, 'slide')}</CarouselItem>
            ))}
          </CarouselContent>
          <GalleryCarouselControls>{editButton}</GalleryCarouselControls>
        </Carousel>
      ) : (
        <>
          <div className={cn('mt-10 grid gap-x-3 gap-y-6 empty:hidden', items.length > 1 && 'grid-cols-2')}>
            {items.map((item, index) => {
              // With three images, the first spans both columns and the other two share the second
              // row. Without the wide frame, the third would stand alone beside a gap.
              const frame = getFrameInGrid(items.length, index)
              return (
                <div key={item.image.attachmentId} className={cn('min-w-0', frame === 'wide' && 'col-span-2')}>
                  {renderImage(item, index, frame)}
                </div>
              )
            })}
          </div>
          <div className="mt-3 flex empty:hidden">{editButton}</div>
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
          finalFocus={editButtonRef}
          onClose={() => setEditing(false)}
        />
      )}
    </div>
  )
}

/**
 * For example, "auto" gives a grid for 4 images and a carousel for 5, while "carousel" gives a
 * carousel from 2 images on.
 */
function shouldUseCarousel(layout: ChapterGallery['layout'], imageCount: number): boolean {
  // This comes before the layout is read, so a single image is shown without carousel controls
  // even if the user has chosen a carousel.
  if (imageCount <= 1) return false
  if (layout === 'auto') return imageCount > MAX_IMAGES_IN_AUTOMATIC_GRID
  return layout === 'carousel'
}

/**
 * "wide" and "tile" crop the image to 16:9 and 4:3. "alone" and "slide" show the whole image in
 * its own proportions.
 */
type ImageFrame = 'alone' | 'wide' | 'tile' | 'slide'

/** Returns how large an image is in the grid. The first of three images fills a whole row. */
function getFrameInGrid(imageCount: number, index: number): ImageFrame {
  if (imageCount === 1) return 'alone'
  const isFirstOfThree = imageCount === 3 && index === 0
  return isFirstOfThree ? 'wide' : 'tile'
}

interface GalleryImageProps {
  item: GalleryItem
  number: number
  frame: ImageFrame
  /**
   * Matters just while `details` is undefined: it decides whether the placeholder shows loading or
   * the error message with a retry.
   */
  isLoading: boolean
  onRetry: () => void
  onOpen: () => void
}

function GalleryImage({ item: { image, details }, number, frame, isLoading, onRetry, onOpen }: GalleryImageProps) {
  // Cropped images fill a frame whose shape is fixed by a class. For the others, the inline style
  // from `fitIntoFrame` overrides that class as soon as the size of the image is known.
  const isCropped = frame === 'wide' || frame === 'tile'
  return (
    <figure>
      {/* All slides of a carousel have the same height, whatever the shape of their images. */}
      <div className={cn(frame === 'slide' && 'flex aspect-[4/3] items-end')}>
        <div
          className={cn('relative w-full rounded-picture bg-well', frame === 'wide' ? 'aspect-video' : 'aspect-[4/3]')}
          style={details && !isCropped ? fitIntoFrame(details) : undefined}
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
            <ImagePlaceholder
              isLoading={isLoading}
              errorMessage="Image unavailable. It may still be syncing."
              onRetry={onRetry}
            />
          )}
        </div>
      </div>
      {/* The caption has a fixed height, so that the page doesn't move when its text is loaded. */}
      <figcaption className="mt-2 h-4 truncate text-ink-faint text-note">
        {details && `${details.momentTitle} · ${formatShortDay(details.date)}`}
      </figcaption>
    </figure>
  )
}

/** Returns a style that fits an element with the image's proportions into a 4:3 frame, as large as possible. */
function fitIntoFrame({ width, height }: { width: number; height: number }): CSSProperties {
  const imageRatio = width / height
  const frameRatio = 4 / 3
  // An image of 600 × 800 has the ratio 0.75, and 0.75 / 1.333 gives a width of 56.25%, at which
  // it is exactly as high as the frame. An image of 1600 × 900 would give 133%, so it is limited
  // to 100% and is lower than the frame.
  const relativeWidth = Math.min(1, imageRatio / frameRatio)
  return { aspectRatio: imageRatio, width: `${relativeWidth * 100}%` }
}

function GalleryCarouselControls({ children }: { children: ReactNode }) {
  // The position comes from the surrounding `Carousel`, so this must be rendered inside one. While
  // `scrollSnaps` is empty, its last index is -1, and the `>=` below keeps "Next" disabled.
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
