import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import { truncate } from '#shared/cut-text.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { useDetailPeekNavigation } from '../../frame/peek/peek-navigation.tsx'
import { cn } from '../../ui/cn.ts'
import { useConnectionGraph } from './connection-graph.ts'
import {
  type ConnectionMapLayout,
  layoutConnectionMap,
  MAP_HEIGHT,
  MAP_WIDTH,
  MOMENT_HIT_RADIUS,
  MOMENT_RADIUS,
  type PlacedMoment,
  type PlacedThread,
  type Point,
} from './map-layout.ts'

/** A map of the month's threads and the moments that belong to them. Shows nothing if there are no such moments. */
export function ConnectionMap({ period }: { period: SynthesisPeriod }) {
  const { data: graph } = useConnectionGraph(period)
  const layout = useMemo(() => graph && layoutConnectionMap(graph), [graph])
  const [highlightedMoment, setHighlightedMoment] = useState<PlacedMoment>()
  const { openMomentPeek, openThreadPeek } = useDetailPeekNavigation()
  if (!layout) return null

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is only for form fields.
    <div role="group" aria-label="Connection map for this period" className="relative mt-4 select-none">
      <MapDrawing layout={layout} highlightedMoment={highlightedMoment} />
      {layout.moments.map((moment) => (
        <NodeButton
          key={moment.id}
          position={moment}
          radius={MOMENT_HIT_RADIUS}
          label={`${moment.label} (moment)`}
          onOpen={() => openMomentPeek(moment.rawId)}
          onHighlight={(isHighlighted) => setHighlightedMoment(isHighlighted ? moment : undefined)}
        />
      ))}
      {layout.threads.map((thread) => (
        <NodeButton
          key={thread.id}
          position={thread}
          radius={thread.radius}
          label={`${thread.label} (thread)`}
          onOpen={() => openThreadPeek(thread.rawId)}
        />
      ))}
    </div>
  )
}

interface NodeButtonProps {
  position: Point
  radius: number
  label: string
  onOpen: () => void
  /** Called when the pointer or the keyboard focus enters or leaves the node. */
  onHighlight?: (isHighlighted: boolean) => void
}

/**
 * An invisible HTML button over a node of the SVG drawing. An SVG element can't be a real button, and would not get the
 * focus back when the dialog that it opens is closed.
 */
function NodeButton({ position, radius, label, onOpen, onHighlight }: NodeButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      className="absolute aspect-square -translate-1/2 rounded-full -outline-offset-2"
      style={{
        left: `${(position.x / MAP_WIDTH + 0.5) * 100}%`,
        top: `${(position.y / MAP_HEIGHT + 0.5) * 100}%`,
        width: `${((2 * radius) / MAP_WIDTH) * 100}%`,
      }}
      onClick={onOpen}
      onPointerEnter={() => onHighlight?.(true)}
      onPointerLeave={() => onHighlight?.(false)}
      onFocus={() => onHighlight?.(true)}
      onBlur={() => onHighlight?.(false)}
    />
  )
}

function MapDrawing({
  layout,
  highlightedMoment,
}: {
  layout: ConnectionMapLayout
  highlightedMoment: PlacedMoment | undefined
}) {
  return (
    <svg
      aria-hidden
      viewBox={`${-MAP_WIDTH / 2} ${-MAP_HEIGHT / 2} ${MAP_WIDTH} ${MAP_HEIGHT}`}
      className="block w-full fill-current text-ink"
    >
      <path d={createLinksPath(layout)} className="stroke-current opacity-18" strokeWidth={0.8} strokeLinecap="round" />
      {layout.moments.map(({ id, x, y }) => (
        <circle key={id} cx={x} cy={y} r={MOMENT_RADIUS} />
      ))}
      {layout.threads.map((thread) => (
        <ThreadCircle key={thread.id} thread={thread} />
      ))}
      {highlightedMoment && <HighlightedMoment moment={highlightedMoment} />}
    </svg>
  )
}

function createLinksPath({ threads, moments, links }: ConnectionMapLayout): string {
  const coordinates = new Map<string, string>([...threads, ...moments].map(({ id, x, y }) => [id, `${x} ${y}`]))
  return links.map(({ source, target }) => `M${coordinates.get(source)}L${coordinates.get(target)}`).join('')
}

const MAX_THREAD_LABEL = 40
const MAX_MOMENT_LABEL = 100

function ThreadCircle({ thread: { x, y, radius, label } }: { thread: PlacedThread }) {
  return (
    <>
      <circle cx={x} cy={y} r={radius} strokeWidth={1.7} className="fill-page stroke-current" />
      <MapLabel x={x} y={y + radius + 18} className="text-[11.5px] stroke-5">
        {truncate(label, MAX_THREAD_LABEL)}
      </MapLabel>
    </>
  )
}

/** The moment under the pointer, with its name. It is drawn last, so that it covers everything else. */
function HighlightedMoment({ moment: { x, y, label } }: { moment: PlacedMoment }) {
  const isAtTop = y < 30 - MAP_HEIGHT / 2
  return (
    <>
      <circle cx={x} cy={y} r={MOMENT_RADIUS + 1.4} />
      <MapLabel x={x} y={isAtTop ? y + 22 : y - 14} className="text-[11px] stroke-6">
        {truncate(label, MAX_MOMENT_LABEL)}
      </MapLabel>
    </>
  )
}

/** A text that is centred at `x`, but moved sideways if it would not fit into the map. */
function MapLabel({ x, y, className, children }: Point & { className: string; children: string }) {
  const label = useRef<SVGTextElement>(null)
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => setWidth(label.current?.getComputedTextLength?.() ?? 0), [children])
  const maxDistance = Math.max(0, (MAP_WIDTH - width) / 2 - 4)
  const shiftedX = Math.min(maxDistance, Math.max(-maxDistance, x))
  return (
    <text
      ref={label}
      x={shiftedX}
      y={y}
      textAnchor="middle"
      className={cn('stroke-page font-[550] [paint-order:stroke] [stroke-linejoin:round]', className)}
    >
      {children}
    </text>
  )
}
