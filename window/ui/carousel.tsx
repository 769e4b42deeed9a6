import useEmblaCarousel from 'embla-carousel-react'
import { type ComponentProps, createContext, useContext, useEffect, useState } from 'react'
import { cn } from './cn.ts'
import { prefersReducedMotion } from './motion.ts'

type Options = NonNullable<Parameters<typeof useEmblaCarousel>[0]>
type Orientation = 'horizontal' | 'vertical'

interface CarouselState {
  viewportRef: ReturnType<typeof useEmblaCarousel>[0]
  orientation: Orientation
  /** The positions at which the carousel can stop: one for each slide or group of slides. */
  scrollSnaps: number[]
  selectedIndex: number
  scrollTo: (index: number) => void
  scrollPrev: () => void
  scrollNext: () => void
}

const CarouselContext = createContext<CarouselState | null>(null)

export function useCarousel(): CarouselState {
  const carousel = useContext(CarouselContext)
  if (!carousel) throw new Error('useCarousel must be used within a Carousel')
  return carousel
}

interface CarouselProps extends ComponentProps<'section'> {
  'aria-label': string
  opts?: Omit<Options, 'axis'>
  orientation?: Orientation
}

export function Carousel({ opts, orientation = 'horizontal', className, ...props }: CarouselProps) {
  const [viewportRef, embla] = useEmblaCarousel({ ...opts, axis: orientation === 'horizontal' ? 'x' : 'y' })
  const [position, setPlace] = useState({ scrollSnaps: [] as number[], selectedIndex: 0 })

  useEffect(() => {
    if (!embla) return
    const updatePosition = () =>
      setPlace({ scrollSnaps: embla.scrollSnapList(), selectedIndex: embla.selectedScrollSnap() })
    updatePosition()
    embla.on('select', updatePosition).on('reInit', updatePosition)
    return () => {
      embla.off('select', updatePosition).off('reInit', updatePosition)
    }
  }, [embla])

  return (
    <CarouselContext
      value={{
        viewportRef,
        orientation,
        ...position,
        scrollTo: (index) => embla?.scrollTo(index, prefersReducedMotion()),
        scrollPrev: () => embla?.scrollPrev(prefersReducedMotion()),
        scrollNext: () => embla?.scrollNext(prefersReducedMotion()),
      }}
    >
      <section data-slot="carousel" className={cn('relative min-w-0', className)} {...props} />
    </CarouselContext>
  )
}

export function CarouselContent({ className, ...props }: ComponentProps<'div'>) {
  const { viewportRef, orientation } = useCarousel()
  return (
    <div ref={viewportRef} data-slot="carousel-content" className="h-full overflow-hidden">
      <div className={cn('flex h-full', orientation === 'vertical' && 'flex-col', className)} {...props} />
    </div>
  )
}

export function CarouselItem({ className, ...props }: ComponentProps<'div'>) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a slide isn't a group of form fields.
    <div
      data-slot="carousel-item"
      role="group"
      aria-roledescription="slide"
      className={cn('min-h-0 min-w-0 shrink-0 grow-0 basis-full', className)}
      {...props}
    />
  )
}

export function CarouselDots({ className, ...props }: ComponentProps<'div'>) {
  const { scrollSnaps, selectedIndex, scrollTo } = useCarousel()
  if (scrollSnaps.length < 2) return null
  return (
    <div
      data-slot="carousel-dots"
      className={cn('flex items-center rounded-full bg-black/45 px-1', className)}
      {...props}
    >
      {scrollSnaps.map((snap, index) => (
        <button
          key={snap}
          type="button"
          aria-label={`Go to slide ${index + 1}`}
          aria-pressed={index === selectedIndex}
          onClick={() => scrollTo(index)}
          className="group grid h-6 place-items-center px-1 -outline-offset-2"
        >
          <i className="block h-1.5 w-1.5 rounded-full bg-white/55 transition-[width,background] group-hover:bg-white group-aria-pressed:w-4 group-aria-pressed:bg-white" />
        </button>
      ))}
    </div>
  )
}
