import { type MouseEvent, useRef, useState } from 'react'
import { type ImageSize, useImage } from '../../data/images.ts'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { useIsNear } from '../../ui/use-is-near.ts'

const SIGHT_MARGIN = 300

interface LazyAttachmentImageProps {
  attachmentId: string
  alt: string
  size?: ImageSize
  /** Read at once, in view or not. */
  eager?: boolean
  /** Fills the frame and loses its edges, instead of fitting in whole. */
  isCropped?: boolean
}

/** Fills its frame. The picture is in memory only while it is near the view. */
export function LazyAttachmentImage({
  attachmentId,
  alt,
  size = 'whole',
  eager = false,
  isCropped = false,
}: LazyAttachmentImageProps) {
  const frame = useRef<HTMLSpanElement>(null)
  const isNear = useIsNear(frame, SIGHT_MARGIN)
  const [attempt, setAttempt] = useState(0)
  const { status, source } = useImage(eager || isNear ? attachmentId : undefined, size, attempt)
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
        <ImageNotice
          isLoading={status === 'loading'}
          failure="This image is not available on this device yet."
          onRetry={() => setAttempt((count) => count + 1)}
        />
      )}
    </span>
  )
}

interface ImageNoticeProps {
  isLoading: boolean
  failure: string
  onRetry: () => void
}

/** Stands in the place of an image, and above whatever the image would open. */
export function ImageNotice({ isLoading, failure, onRetry }: ImageNoticeProps) {
  const retry = (event: MouseEvent) => {
    event.stopPropagation()
    onRetry()
  }
  return (
    <span
      role="status"
      className="flex size-full flex-col items-center justify-center gap-1 p-2 text-center text-balance text-ink-faint text-note"
    >
      {isLoading ? 'Loading image…' : failure}
      {!isLoading && (
        <Button variant="link" className="relative z-10" onClick={retry}>
          Retry
        </Button>
      )}
    </span>
  )
}
