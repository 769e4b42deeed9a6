import { useQuery } from '@tanstack/react-query'
import { useImages } from '../data/images.ts'
import { queryKeys } from '../data/query-keys.ts'
import { queryPresets } from '../data/query-presets.ts'
import { Carousel, CarouselContent, CarouselDots, CarouselItem } from '../ui/carousel.tsx'

/**
 * Shows the images of a moment. The carousel appears only when all images are loaded, so that the images don't shift
 * while they load.
 */
export function MomentImageCarousel({ momentId }: { momentId: string }) {
  const { data: images = [] } = useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.moments.images(momentId),
    queryFn: () => window.attachments.getForMoment(momentId),
    staleTime: 0, // images are linked to a moment some time after it was created, and the page isn't notified of that
  })
  const imageStates = useImages(images.map(({ id }) => id))
  if (imageStates.some(({ status }) => status === 'loading')) return null
  const availableImages = images.flatMap((image, index) => {
    const source = imageStates[index]?.source
    return source ? [{ ...image, source }] : []
  })
  if (availableImages.length === 0) return null

  return (
    <Carousel aria-label="Images attached to this moment" opts={{ loop: availableImages.length > 1 }} className="mt-7">
      <CarouselContent>
        {availableImages.map(({ id, name, source, width, height }) => (
          <CarouselItem key={id} className="grid place-items-center">
            <img
              src={source}
              alt={name.trim() || 'Image attached to this moment'}
              width={width}
              height={height}
              loading="lazy"
              draggable={false}
              className="h-auto max-h-120 w-auto max-w-full rounded-picture dark:brightness-90"
            />
          </CarouselItem>
        ))}
      </CarouselContent>
      <CarouselDots className="absolute bottom-3 left-1/2 -translate-x-1/2" />
    </Carousel>
  )
}
