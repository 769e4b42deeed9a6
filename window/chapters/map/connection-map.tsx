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

/** The threads of a month and the moments that tie them. Nothing when no moment belongs to a thread. */
export function ConnectionMap({ period }: { period: SynthesisPeriod }) {
  const { data: graph } = useConnectionGraph(period)
  const layout = useMemo(() => graph && layoutConnectionMap(graph), [graph])
  const [pointed, setPointed] = useState<PlacedMoment>()
  const { openMomentPeek, openThreadPeek } = useDetailPeekNavigation()
  if (!layout) return null

  return (
    // biome-ignore lint/a11y/useSemanticElements: these are no fields of a form.
    <div role="group" aria-label="Connection map for this period" className="relative mt-4 select-none">
      <Drawing layout={layout} pointed={pointed} />
      {layout.moments.map((moment) => (
        <NodeButton
          key={moment.id}
          place={moment}
          radius={MOMENT_HIT_RADIUS}
          label={`${moment.label} (moment)`}
          onOpen={() => openMomentPeek(moment.rawId)}
          onPoint={(isPointed) => setPointed(isPointed ? moment : undefined)}
        />
      ))}
      {layout.threads.map((thread) => (
        <NodeButton
          key={thread.id}
          place={thread}
          radius={thread.radius}
          label={`${thread.label} (thread)`}
          onOpen={() => openThreadPeek(thread.rawId)}
        />
      ))}
    </div>
  )
}

interface NodeButtonProps {
  place: Point
  radius: number
  label: string
  onOpen: () => void
  /** The pointer or the keyboard has come to it, or has left. */
  onPoint?: (isPointed: boolean) => void
}

/** Lies unseen over its node: a drawing has no buttons, and what only acts as one would not get the focus back. */
function NodeButton({ place, radius, label, onOpen, onPoint }: NodeButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      className="absolute aspect-square -translate-1/2 rounded-full -outline-offset-2"
      style={{
        left: `${(place.x / MAP_WIDTH + 0.5) * 100}%`,
        top: `${(place.y / MAP_HEIGHT + 0.5) * 100}%`,
        width: `${((2 * radius) / MAP_WIDTH) * 100}%`,
      }}
      onClick={onOpen}
      onPointerEnter={() => onPoint?.(true)}
      onPointerLeave={() => onPoint?.(false)}
      onFocus={() => onPoint?.(true)}
      onBlur={() => onPoint?.(false)}
    />
  )
}

function Drawing({ layout, pointed }: { layout: ConnectionMapLayout; pointed: PlacedMoment | undefined }) {
  return (
    <svg
      aria-hidden
      viewBox={`${-MAP_WIDTH / 2} ${-MAP_HEIGHT / 2} ${MAP_WIDTH} ${MAP_HEIGHT}`}
      className="block w-full fill-current text-ink"
    >
      <path d={drawLinks(layout)} className="stroke-current opacity-18" strokeWidth={0.8} strokeLinecap="round" />
      {layout.moments.map(({ id, x, y }) => (
        <circle key={id} cx={x} cy={y} r={MOMENT_RADIUS} />
      ))}
      {layout.threads.map((thread) => (
        <Thread key={thread.id} thread={thread} />
      ))}
      {pointed && <PointedMoment moment={pointed} />}
    </svg>
  )
}

function drawLinks({ threads, moments, links }: ConnectionMapLayout): string {
  const places = new Map<string, string>([...threads, ...moments].map(({ id, x, y }) => [id, `${x} ${y}`]))
  return links.map(({ source, target }) => `M${places.get(source)}L${places.get(target)}`).join('')
}

const MAX_THREAD_LABEL = 40
const MAX_MOMENT_LABEL = 100

function Thread({ thread: { x, y, radius, label } }: { thread: PlacedThread }) {
  return (
    <>
      <circle cx={x} cy={y} r={radius} strokeWidth={1.7} className="fill-page stroke-current" />
      <MapLabel x={x} y={y + radius + 18} className="text-[11.5px] stroke-5">
        {truncate(label, MAX_THREAD_LABEL)}
      </MapLabel>
    </>
  )
}

/** Drawn over everything else. Near the upper edge its label stands below. */
function PointedMoment({ moment: { x, y, label } }: { moment: PlacedMoment }) {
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

/** Centred over its place, unless it would leave the picture. */
function MapLabel({ x, y, className, children }: Point & { className: string; children: string }) {
  const label = useRef<SVGTextElement>(null)
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => setWidth(label.current?.getComputedTextLength?.() ?? 0), [children])
  const reach = Math.max(0, (MAP_WIDTH - width) / 2 - 4)
  return (
    <text
      ref={label}
      x={Math.min(reach, Math.max(-reach, x))}
      y={y}
      textAnchor="middle"
      className={cn('stroke-page font-[550] [paint-order:stroke] [stroke-linejoin:round]', className)}
    >
      {children}
    </text>
  )
}
