/*
 * Shows the images of a gallery one at a time in a dialog. The parent owns the position: the
 * dialog only reports the position it wants, and shows it when the parent passes it back. Closing
 * is also such a report, with undefined as the position.
 */
import { useDetailPeekNavigation } from '../../frame/peek/peek-navigation.tsx'
import { Button } from '../../ui/button.tsx'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from '../../ui/dialog.tsx'
import { LazyAttachmentImage } from './attachment-image.tsx'
import { formatShortDay, type GalleryItem } from './scene-images.ts'

interface GalleryLightboxProps {
  items: GalleryItem[]
  /** The position of the shown image in `items`. The dialog is closed if this is undefined. */
  index: number | undefined
  onIndexChange: (index: number | undefined) => void
}

/** A dialog that shows one image of the gallery as large as the window allows. */
export function GalleryLightbox({ items, index, onIndexChange }: GalleryLightboxProps) {
  // A position outside the list gives no item either. So the dialog closes if the list becomes
  // shorter than the shown position.
  const item = index === undefined ? undefined : items[index]
  return (
    <Dialog open={item !== undefined} onOpenChange={(isOpen) => isOpen || onIndexChange(undefined)}>
      <DialogContent className="max-w-5xl gap-3">
        {item && index !== undefined && (
          <LightboxContent item={item} index={index} count={items.length} onIndexChange={onIndexChange} />
        )}
      </DialogContent>
    </Dialog>
  )
}

interface LightboxContentProps {
  item: GalleryItem
  index: number
  count: number
  onIndexChange: GalleryLightboxProps['onIndexChange']
}

/**
 * "Previous" and "Next" are disabled at the two ends, so the reported position stays between 0 and
 * `count - 1`. An image without details keeps its place in the order, but it isn't loaded and its
 * moment can't be opened. The `key` gives each image its own component, so that the retries of one
 * image don't carry over to the next.
 */
function LightboxContent({ item: { image, details }, index, count, onIndexChange }: LightboxContentProps) {
  const { openMomentPeek } = useDetailPeekNavigation()
  const viewMoment = () => {
    // Closes the dialog first, so that it doesn't stay open together with the moment.
    onIndexChange(undefined)
    openMomentPeek(image.momentId)
  }
  return (
    <>
      <div className="grid gap-0.5 pr-8">
        <DialogTitle>{details?.momentTitle ?? 'Chapter image'}</DialogTitle>
        <DialogDescription>{details ? formatShortDay(details.date) : 'Image from this chapter'}</DialogDescription>
      </div>
      <div className="h-[calc(100vh-13rem)] overflow-hidden rounded-picture">
        {details && (
          <LazyAttachmentImage
            key={image.attachmentId}
            eager
            attachmentId={image.attachmentId}
            alt={details.name || details.momentTitle}
          />
        )}
      </div>
      <DialogFooter>
        <Button variant="ghost" className="mr-auto -ml-3" disabled={!details} onClick={viewMoment}>
          View moment
        </Button>
        <Button variant="outline" disabled={index === 0} onClick={() => onIndexChange(index - 1)}>
          Previous
        </Button>
        <Button variant="outline" disabled={index === count - 1} onClick={() => onIndexChange(index + 1)}>
          Next
        </Button>
      </DialogFooter>
    </>
  )
}
