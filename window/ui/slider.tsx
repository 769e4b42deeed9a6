import { Slider as BaseSlider } from '@base-ui/react/slider'
import { cn } from './cn.ts'
import type { Styled } from './compose.ts'

interface SliderProps
  extends Styled<BaseSlider.Root.Props<number>>,
    Pick<BaseSlider.Thumb.Props, 'getAriaLabel' | 'getAriaValueText'> {
  /** How many dots the track shows, the first at its start and the last at its end. */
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
                const part = checkpoints > 1 ? index / (checkpoints - 1) : 0
                return (
                  <i
                    key={index}
                    data-slot="slider-checkpoint"
                    className={cn(
                      'absolute top-1/2 size-1 -translate-1/2 rounded-full',
                      part <= (value - min) / (max - min) ? 'bg-on-pen' : 'bg-ink-faint',
                    )}
                    style={{ left: `calc(6px + (100% - 12px) * ${part})` }}
                  />
                )
              })}
              {children}
            </div>
          )}
        >
          {/* The element is as wide as twice the dots' inset, so that thumb and dots meet; its drawing is larger. */}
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
