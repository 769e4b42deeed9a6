import { type MouseEvent, useRef, useState } from 'react'
import { type ImageSize, useImage } from '../../data/images.ts'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { useIsNearViewport } from '../../ui/use-is-near-viewport.ts'

/** An image is loaded when it is this close to the visible area. */
const LOADING_MARGIN_PX = 300

interface LazyAttachmentImageProps {
  attachmentId: string
  alt: string
  size?: ImageSize
  /** Loads the image immediately, even outside the visible area. */
  eager?: boolean
  /** Fills the whole area and cuts off the edges of the image. Otherwise, the whole image is visible. */
  isCropped?: boolean
}

/**
 * An image that fills its parent element. To save memory, it is only loaded while it is in or near the visible area.
 */
export function LazyAttachmentImage({
  attachmentId,
  alt,
  size = 'whole',
  eager = false,
  isCropped = false,
}: LazyAttachmentImageProps) {
  const frame = useRef<HTMLSpanElement>(null)
  const isNear = useIsNearViewport(frame, LOADING_MARGIN_PX)
  const [retryCount, setRetryCount] = useState(0)
  const { status, source } = useImage(eager || isNear ? attachmentId : undefined, size, retryCount)
  return (
    <span ref={frame} className="block size-full overflow-hidden rounded-[inherit]">
      {source ? (
        <img
          src={source}
          alt={alt}
          draggable={false}
          className={cn('size-full dark:brightness-90', isCropped ? 'object-cover' : 'object-contain')}
        />
      ) : (
        <ImagePlaceholder
          isLoading={status === 'loading'}
          errorMessage="This image is not available on this device yet."
          onRetry={() => setRetryCount((count) => count + 1)}
        />
      )}
    </span>
  )
}

interface ImagePlaceholderProps {
  isLoading: boolean
  errorMessage: string
  onRetry: () => void
}

/**
 * Shown in place of an image that is loading or unavailable. The "Retry" button has a higher `z-index`, because the
 * gallery covers each image with an invisible button that opens it.
 */
export function ImagePlaceholder({ isLoading, errorMessage, onRetry }: ImagePlaceholderProps) {
  const retry = (event: MouseEvent) => {
    event.stopPropagation()
    onRetry()
  }
  return (
    <span
      role="status"
      className="flex size-full flex-col items-center justify-center gap-1 p-2 text-center text-balance text-ink-faint text-note"
    >
      {isLoading ? 'Loading image…' : errorMessage}
      {!isLoading && (
        <Button variant="link" className="relative z-10" onClick={retry}>
          Retry
        </Button>
      )}
    </span>
  )
}
