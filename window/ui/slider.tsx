import { Slider as BaseSlider } from '@base-ui/react/slider'
import type { Styled } from './as-child.ts'
import { cn } from './cn.ts'

interface SliderProps
  extends Styled<BaseSlider.Root.Props<number>>,
    Pick<BaseSlider.Thumb.Props, 'getAriaLabel' | 'getAriaValueText'> {
  /** Number of dots on the track. The first dot is at the start and the last one at the end. */
  checkpoints?: number
}

export function Slider({ checkpoints = 0, getAriaLabel, getAriaValueText, className, ...props }: SliderProps) {
  return (
    <BaseSlider.Root
      data-slot="slider"
      thumbAlignment="edge"
      className={cn('w-56 data-disabled:pointer-events-none data-disabled:opacity-45', className)}
      {...props}
    >
      <BaseSlider.Control data-slot="slider-control" className="flex h-4 w-full touch-none items-center select-none">
        <BaseSlider.Track
          data-slot="slider-track"
          className="h-1 w-full rounded-full bg-press"
          render={({ children, ...track }, { values: [value = 0], min, max }) => (
            <div {...track}>
              <BaseSlider.Indicator data-slot="slider-indicator" className="rounded-full bg-pen" />
              {Array.from({ length: checkpoints }, (_, index) => {
                const position = checkpoints > 1 ? index / (checkpoints - 1) : 0
                return (
                  <i
                    key={index}
                    data-slot="slider-checkpoint"
                    className={cn(
                      'absolute top-1/2 size-1 -translate-1/2 rounded-full',
                      position <= (value - min) / (max - min) ? 'bg-on-pen' : 'bg-ink-faint',
                    )}
                    style={{ left: `calc(6px + (100% - 12px) * ${position})` }}
                  />
                )
              })}
              {children}
            </div>
          )}
        >
          {/* This element is 12px wide, and the dots begin 6px from the edge. So the centre of the thumb can reach all dots. The visible circle is a little larger. */}
          <BaseSlider.Thumb
            data-slot="slider-thumb"
            getAriaLabel={getAriaLabel}
            getAriaValueText={getAriaValueText}
            className="size-3 rounded-full before:absolute before:-inset-0.5 before:rounded-full before:border-2 before:border-pen before:bg-raised before:shadow-control has-focus-visible:outline-2 has-focus-visible:outline-offset-4 has-focus-visible:outline-focus"
          />
        </BaseSlider.Track>
      </BaseSlider.Control>
    </BaseSlider.Root>
  )
}
