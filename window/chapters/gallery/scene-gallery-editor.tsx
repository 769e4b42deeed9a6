/*
 * Lets the user choose, order and remove the images of one scene and select their layout. The
 * choice is a draft in the state of the editor, and nothing is stored until the user saves. The
 * list of selected images and the grid of available ones both show this draft and change it
 * through callbacks, so they stay in step. Saving sends the draft with the version that was loaded
 * when the editor opened. The editor closes after a successful save, and otherwise keeps the draft
 * and shows the error.
 */
import { type RefObject, useState } from 'react'
import type { ChapterGallery, ChapterImage } from '#shared/chapter-gallery.ts'
import type { ChapterImageCandidate, SynthesisPeriod } from '#shared/synthesis.ts'
import { useSaveSceneGallery, useSceneGalleryOptions } from '../../data/chapters.ts'
import { useImage } from '../../data/images.ts'
import { Alert, AlertDescription } from '../../ui/alert.tsx'
import { Button } from '../../ui/button.tsx'
import { Checkbox } from '../../ui/checkbox.tsx'
import { cn } from '../../ui/cn.ts'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialog.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select.tsx'
import { LazyAttachmentImage } from './attachment-image.tsx'
import { formatShortDay, type GalleryItem, toGalleryItems } from './scene-images.ts'

/**
 * The description in the dialog contains this number as text, so change both together.
 */
const MAX_IMAGES = 12

/**
 * The order here is the order of the options in the menu. The type requires a label for each
 * layout.
 */
const layoutLabels: Record<ChapterGallery['layout'], string> = {
  auto: 'Automatic',
  mosaic: 'Mosaic',
  carousel: 'Carousel',
}

interface SceneGalleryEditorProps {
  period: SynthesisPeriod
  targetId: string
  /** The images and the layout that the page shows now. */
  gallery: ChapterGallery
  title: string
  /**
   * The button that gets the focus when the editor closes. This is a ref, because saving another layout can replace the
   * button.
   */
  finalFocus: RefObject<HTMLElement | null>
  onClose: () => void
}

export function SceneGalleryEditor({ period, targetId, gallery, title, finalFocus, onClose }: SceneGalleryEditorProps) {
  // The props only provide the initial values. If the chapter is loaded again while the editor is
  // open, the draft stays as the user left it.
  const [layout, setLayout] = useState(gallery.layout)
  const [images, setImages] = useState(gallery.images)
  const options = useSceneGalleryOptions(period, targetId, true)
  // Data from an earlier opening may still be cached, with an older version. So the version is
  // taken only from a request that finished after this editor was mounted. Until then it is
  // undefined, and both buttons that save are disabled.
  const version = useFirstLoadedVersion(options.isFetchedAfterMount ? options.data?.updatedAt : undefined)
  const { mutate, isPending, error } = useSaveSceneGallery()

  // Null discards the user's choice and brings back the suggested images. That differs from an
  // empty list of images, which hides the gallery.
  const saveGallery = (chosen: ChapterGallery | null) => {
    if (!version) return
    mutate({ period, targetId, expectedUpdatedAt: version, gallery: chosen }, { onSuccess: onClose })
  }
  // A new image goes to the end, so the images are in the order in which they were chosen until
  // the user moves them.
  const addImage = ({ id, momentId }: ChapterImageCandidate) =>
    setImages((chosen) => [...chosen, { attachmentId: id, momentId }])
  const removeImage = (id: string) => setImages((chosen) => chosen.filter(({ attachmentId }) => attachmentId !== id))

  // The dialog ignores requests to close while saving, so that an error can still be shown.
  return (
    <Dialog open onOpenChange={() => isPending || onClose()}>
      <DialogContent finalFocus={finalFocus} className="max-w-2xl grid-rows-[auto_minmax(0,1fr)_auto] overflow-hidden">
        <DialogHeader>
          <DialogTitle>Edit images</DialogTitle>
          <DialogDescription>{title}. Choose up to 12 images from its source moments.</DialogDescription>
        </DialogHeader>
        <div className="-mx-5 -my-1 grid grid-cols-[minmax(0,1fr)] content-start gap-6 overflow-y-auto px-5 py-1.5">
          <div className="flex items-center justify-between gap-4">
            Layout
            <Select value={layout} items={layoutLabels} onValueChange={setLayout}>
              <SelectTrigger aria-label="Gallery layout" className="w-40">
                <SelectValue />
              </SelectTrigger>
              <SelectContent align="end">
                {Object.entries(layoutLabels).map(([value, label]) => (
                  <SelectItem key={value} value={value}>
                    {label}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          </div>
          <SelectedImages
            items={toGalleryItems(images, options.data?.images)}
            onChange={setImages}
            onRemove={removeImage}
          />
          <section className="grid gap-3">
            <h3 className="text-label text-ink-faint">Images from this section’s moments</h3>
            <AvailableImages
              images={options.data?.images}
              hasFailed={options.isError}
              onRetry={() => void options.refetch()}
              selected={images}
              onAdd={addImage}
              onRemove={removeImage}
            />
          </section>
        </div>
        <div className="grid gap-4">
          {error && !isPending && (
            <Alert variant="destructive">
              <AlertDescription>{error.message || 'Could not save images. Please try again.'}</AlertDescription>
            </Alert>
          )}
          <DialogFooter>
            <Button
              variant="ghost"
              className="mr-auto -ml-3"
              disabled={isPending || !version}
              onClick={() => saveGallery(null)}
            >
              Use suggested images
            </Button>
            <Button variant="ghost" disabled={isPending} onClick={onClose}>
              Cancel
            </Button>
            <Button disabled={isPending || !version} onClick={() => saveGallery({ layout, images })}>
              {isPending ? 'Saving…' : 'Save images'}
            </Button>
          </DialogFooter>
        </div>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Returns the version of the chapter that was loaded first, even if a newer one is loaded later. Saving then fails
 * instead of overwriting changes that the user hasn't seen.
 */
function useFirstLoadedVersion(latestVersion: string | undefined): string | undefined {
  const [firstVersion, setFirstVersion] = useState(latestVersion)
  // Setting the state while rendering makes React render again at once, before the children. The
  // condition holds only until a version is stored, so this can't loop. If the versions undefined,
  // "v1" and "v2" arrive one after the other, the result stays "v1".
  if (!firstVersion && latestVersion) setFirstVersion(latestVersion)
  return firstVersion
}

interface SelectedImagesProps {
  items: GalleryItem[]
  /**
   * Receives the complete list in its new order, not just the images that moved.
   */
  onChange: (images: ChapterImage[]) => void
  onRemove: (attachmentId: string) => void
}

function SelectedImages({ items, onChange, onRemove }: SelectedImagesProps) {
  if (items.length === 0) {
    return <p className="text-ink-soft">No images selected. Saving will hide this section’s gallery.</p>
  }
  // Swaps the images at `index` and `index + 1`. With a, b, c and index 1, the pair b, c is
  // reversed and put back, which gives a, c, b. "Earlier" calls this with the position before the
  // image. The buttons at the two ends are disabled, so there are always two images to swap.
  // `toSpliced` returns a new array, as React needs to notice the change.
  const swapWithNext = (index: number) => {
    const images = items.map(({ image }) => image)
    const swappedPair = images.slice(index, index + 2).reverse()
    onChange(images.toSpliced(index, 2, ...swappedPair))
  }
  return (
    <ol aria-label="Selected images" className="divide-y divide-line">
      {items.map(({ image: { attachmentId }, details }, index) => (
        <li key={attachmentId} className="flex items-center gap-3 py-2 first:pt-0 last:pb-0">
          <Thumbnail attachmentId={details && attachmentId} />
          <ImageDescription details={details} />
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={`Move image ${index + 1} earlier`}
            disabled={index === 0}
            onClick={() => swapWithNext(index - 1)}
          >
            ↑
          </Button>
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={`Move image ${index + 1} later`}
            disabled={index === items.length - 1}
            onClick={() => swapWithNext(index)}
          >
            ↓
          </Button>
          <Button
            variant="ghost"
            size="sm"
            aria-label={`Remove image ${index + 1} from chapter`}
            onClick={() => onRemove(attachmentId)}
          >
            Remove
          </Button>
        </li>
      ))}
    </ol>
  )
}

/**
 * The id is undefined if the image has no details. Then the text "Unavailable" takes the place of
 * the picture, while the row keeps its buttons, so that the image can still be moved or removed.
 */
function Thumbnail({ attachmentId }: { attachmentId: string | undefined }) {
  const { status, source } = useImage(attachmentId, 'small')
  return (
    <span className="grid size-16 shrink-0 place-items-center overflow-hidden rounded-picture bg-well text-ink-faint text-note">
      {source && <img src={source} alt="" className="size-full object-cover dark:brightness-90" />}
      {(!attachmentId || status === 'unavailable') && 'Unavailable'}
    </span>
  )
}

/**
 * A saved image may have no details. It then gets a general name and no date.
 */
function ImageDescription({ details }: { details: ChapterImageCandidate | undefined }) {
  return (
    <span className="min-w-0 flex-1">
      <bdi className="block truncate">{details?.momentTitle ?? 'Saved image'}</bdi>
      {details && <span className="block text-ink-faint text-note">{formatShortDay(details.date)}</span>}
    </span>
  )
}

interface AvailableImagesProps {
  /**
   * Undefined until the options are loaded. An empty list means that the moments have no images.
   */
  images: ChapterImageCandidate[] | undefined
  hasFailed: boolean
  onRetry: () => void
  selected: ChapterImage[]
  onAdd: (image: ChapterImageCandidate) => void
  onRemove: (attachmentId: string) => void
}

function AvailableImages({ images, hasFailed, onRetry, selected, onAdd, onRemove }: AvailableImagesProps) {
  // This check comes first, because `images` can be undefined after a failure too. The user would
  // then see the loading text and no way to retry.
  if (hasFailed) {
    return (
      <Button variant="outline" className="justify-self-start" onClick={onRetry}>
        Could not load images. Retry
      </Button>
    )
  }
  if (!images) return <p className="text-ink-soft">Loading images…</p>
  if (images.length === 0) return <p className="text-ink-soft">No linked images are available.</p>

  const selectedIds = new Set(selected.map(({ attachmentId }) => attachmentId))
  // `images` contains an image several times if it belongs to several moments.
  const uniqueImages = images.filter(({ id }, index) => images.findIndex((other) => other.id === id) === index)
  // Of several entries for the same image, the first is kept. Its moment is the one that is stored
  // when the user selects the image.
  return (
    <div className="grid grid-cols-2 gap-x-6 gap-y-7 sm:grid-cols-3">
      {uniqueImages.map((image) => {
        // At the limit, only the checkboxes of images that aren't selected are disabled. With 12
        // images chosen, the user can still deselect one, which enables the others again.
        const isSelected = selectedIds.has(image.id)
        return (
          // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox inside is the control.
          <label
            key={image.id}
            className={cn(
              '-m-1.5 min-w-0 rounded-control p-1.5 transition-colors hover:bg-hover',
              isSelected && 'bg-pen-wash hover:bg-pen-wash',
            )}
          >
            <span className="block aspect-[4/3] rounded-picture bg-well">
              <LazyAttachmentImage attachmentId={image.id} alt="" size="small" isCropped />
            </span>
            <span className="mt-2 flex items-start gap-2">
              <Checkbox
                checked={isSelected}
                disabled={!isSelected && selected.length >= MAX_IMAGES}
                onCheckedChange={(checked) => (checked ? onAdd(image) : onRemove(image.id))}
              />
              <ImageDescription details={image} />
            </span>
          </label>
        )
      })}
    </div>
  )
}
