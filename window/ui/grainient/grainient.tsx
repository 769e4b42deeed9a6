import { useEffect, useRef } from 'react'
import { cn } from '../cn.ts'
import { createAnimatedPainter } from './animated-painter.ts'
import type { Painter } from './painter.ts'
import { type GrainientParameters, withDefaults } from './parameters.ts'
import { drawStillGradient } from './still-gradient.ts'

interface GrainientProps extends Partial<GrainientParameters> {
  className?: string
  /** Draws a single frame instead of a moving gradient. Use this on pages with many gradients. */
  still?: boolean
}

/** A soft, swirling gradient of three colours with film grain, as a decoration. It fills its parent element. */
export function Grainient({ still = false, className, ...parameters }: GrainientProps) {
  // Convert the parameters to a string, so that the effects only run when a value has really changed. The object itself
  // is new in each render.
  const serializedParameters = JSON.stringify(withDefaults(parameters))
  const Gradient = still ? StillGradient : AnimatedGradient
  return <Gradient parameters={serializedParameters} className={className} />
}

interface GradientProps {
  parameters: string
  className: string | undefined
}

function AnimatedGradient({ parameters, className }: GradientProps) {
  const element = useRef<HTMLDivElement>(null)
  const painter = useRef<Painter>(null)

  useEffect(() => {
    if (!element.current) return
    try {
      painter.current = createAnimatedPainter(element.current)
    } catch (error) {
      console.error('Unable to initialize the Grainient renderer:', error)
    }
    return () => {
      painter.current?.release()
      painter.current = null
    }
  }, [])

  useEffect(() => {
    painter.current?.setParameters(JSON.parse(parameters))
    painter.current?.draw()
  }, [parameters])

  return <div ref={element} aria-hidden className={cn('pointer-events-none relative size-full', className)} />
}

function StillGradient({ parameters, className }: GradientProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    if (canvas.current) return drawStillGradient(canvas.current, JSON.parse(parameters))
  }, [parameters])
  return <canvas ref={canvas} aria-hidden className={cn('pointer-events-none size-full', className)} />
}
