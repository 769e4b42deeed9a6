import { useEffect, useRef } from 'react'
import { cn } from '../cn.ts'
import { animate } from './animated.ts'
import type { Painter } from './painter.ts'
import { type GrainientParameters, withDefaults } from './parameters.ts'
import { paintStill } from './still.ts'

interface GrainientProps extends Partial<GrainientParameters> {
  className?: string
  /** One frame instead of a moving picture; for pages that show many. */
  still?: boolean
}

/** A soft, swirling gradient of three colours with film grain. It fills its parent and is mere decoration. */
export function Grainient({ still = false, className, ...given }: GrainientProps) {
  // As text, so that only a real change of a value draws anew.
  const parameters = JSON.stringify(withDefaults(given))
  const Picture = still ? StillPicture : MovingPicture
  return <Picture parameters={parameters} className={className} />
}

interface PictureProps {
  parameters: string
  className: string | undefined
}

function MovingPicture({ parameters, className }: PictureProps) {
  const element = useRef<HTMLDivElement>(null)
  const painter = useRef<Painter>(null)

  useEffect(() => {
    if (!element.current) return
    try {
      painter.current = animate(element.current)
    } catch (error) {
      console.error('Unable to initialize the Grainient renderer:', error)
    }
    return () => {
      painter.current?.release()
      painter.current = null
    }
  }, [])

  useEffect(() => {
    painter.current?.apply(JSON.parse(parameters))
    painter.current?.draw()
  }, [parameters])

  return <div ref={element} aria-hidden className={cn('pointer-events-none relative size-full', className)} />
}

function StillPicture({ parameters, className }: PictureProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    if (canvas.current) return paintStill(canvas.current, JSON.parse(parameters))
  }, [parameters])
  return <canvas ref={canvas} aria-hidden className={cn('pointer-events-none size-full', className)} />
}
