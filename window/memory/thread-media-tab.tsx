import { useQuery } from '@tanstack/react-query'
import { type ReactNode, useMemo, useRef, useState } from 'react'
import type { DatedAttachmentImageItem } from '#shared/attachments.ts'
import { useImage } from '../data/images.ts'
import { queryKeys } from '../data/query-keys.ts'
import { Button } from '../ui/button.tsx'
import { cn } from '../ui/cn.ts'
import { createDayFormatter, formatPeriodMonth } from '../ui/day-format.ts'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../ui/dialog.tsx'
import { Empty, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '../ui/empty.tsx'
import { Spinner } from '../ui/spinner.tsx'
import { useIsNearViewport } from '../ui/use-is-near-viewport.ts'

const formatDay = createDayFormatter({ dateStyle: 'long' })

/** Shows the images of a thread, grouped by month. The newest month comes first. */
export function ThreadMediaTab({ threadId }: { threadId: string }) {
  const {
    data: images,
    isPending,
    isError,
    refetch,
  } = useQuery({
    queryKey: queryKeys.threads.attachments(threadId),
    queryFn: () => window.attachments.getForThread(threadId),
  })
  const months = useMemo(() => groupImagesByMonth(images ?? []), [images])

  if (isPending) {
    return (
      <StatusMessage role="status">
        <Spinner role="presentation" aria-hidden /> Gathering media...
      </StatusMessage>
    )
  }
  if (isError) {
    return (
      <StatusMessage role="alert">
        Media couldn’t be loaded.
        <Button variant="outline" size="sm" onClick={() => void refetch()}>
          Try again
        </Button>
      </StatusMessage>
    )
  }
  if (months.length === 0) return <NoMedia />
  return (
    <div className="grid gap-10">
      {months.map(([month, monthImages]) => (
        <section key={month} aria-label={month} className="@container">
          <h2 className="font-book text-h3 text-ink">{formatPeriodMonth(month)}</h2>
          <div className="mt-3 grid grid-cols-2 gap-3 @md:grid-cols-3 @3xl:grid-cols-4">
            {monthImages.map((image) => (
              <ThreadMediaTile key={image.id} image={image} />
            ))}
          </div>
        </section>
      ))}
    </div>
  )
}

function groupImagesByMonth(images: DatedAttachmentImageItem[]): [month: string, images: DatedAttachmentImageItem[]][] {
  const imagesByMonth = new Map<string, DatedAttachmentImageItem[]>()
  for (const image of images.toSorted(compareNewestFirst)) {
    const month = image.date.slice(0, 7)
    imagesByMonth.set(month, [...(imagesByMonth.get(month) ?? []), image])
  }
  return [...imagesByMonth]
}

function compareNewestFirst(a: DatedAttachmentImageItem, b: DatedAttachmentImageItem): number {
  if (a.date === b.date) return 0
  return a.date > b.date ? -1 : 1
}

function StatusMessage({ role, children }: { role: 'status' | 'alert'; children: ReactNode }) {
  return (
    <div
      role={role}
      className={cn('flex items-center gap-2.5 text-ink-soft text-ui', role === 'status' && 'appear-late')}
    >
      {children}
    </div>
  )
}

function NoMedia() {
  return (
    <Empty className="pt-10">
      <EmptyHeader>
        <EmptyMedia>
          <img src="./illustrations/empty-mailbox.svg" alt="" />
        </EmptyMedia>
        <EmptyTitle>No media yet</EmptyTitle>
        <EmptyDescription>Images linked to this thread will appear here.</EmptyDescription>
      </EmptyHeader>
    </Empty>
  )
}

function ThreadMediaTile({ image }: { image: DatedAttachmentImageItem }) {
  const { id, name, date } = image
  const tile = useRef<HTMLButtonElement>(null)
  const isNear = useIsNearViewport(tile)
  const [isOpen, setOpen] = useState(false)
  const [wasLoaded, setLoaded] = useState(false)
  const { status, source } = useImage(isNear || wasLoaded ? id : undefined, 'small')
  if (status === 'available' && !wasLoaded) setLoaded(true)
  const label = name.trim() || 'Journal image'

  return (
    <>
      <button
        ref={tile}
        type="button"
        aria-label={`Open ${label}`}
        disabled={!source}
        onClick={() => setOpen(true)}
        className="group grid aspect-square place-items-center overflow-hidden rounded-picture bg-well text-ink-faint text-note"
      >
        {status === 'loading' && <Spinner role="presentation" aria-hidden className="appear-late" />}
        {status === 'unavailable' && 'Image unavailable'}
        {source && (
          <img
            src={source}
            alt=""
            className="size-full object-cover transition-[filter] group-hover:brightness-105 dark:brightness-90"
          />
        )}
      </button>
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent className="right-0 left-0 mx-auto w-fit max-w-[calc(100vw-4rem)] translate-x-0 gap-3">
          <div className="grid gap-0.5 pr-8">
            <DialogTitle>{label}</DialogTitle>
            <DialogDescription>{formatDay(date)}</DialogDescription>
          </div>
          <FullSizeImage image={image} label={label} thumbnailSource={source} />
        </DialogContent>
      </Dialog>
    </>
  )
}

interface FullSizeImageProps {
  image: DatedAttachmentImageItem
  label: string
  thumbnailSource: string | undefined
}

/**
 * An image in its full size. Until it is loaded, its thumbnail is shown in the same size, so that the dialog doesn't
 * change its size.
 */
function FullSizeImage({ image: { id, width, height }, label, thumbnailSource }: FullSizeImageProps) {
  const { source = thumbnailSource } = useImage(id, 'whole')
  const ratio = width / height
  return (
    <img
      src={source}
      alt={label}
      className="max-w-full rounded-picture dark:brightness-90"
      style={{ aspectRatio: ratio, width: `min(${width}px, (100vh - 11rem) * ${ratio})` }}
    />
  )
}
