import type { CSSProperties } from 'react'
import { cn } from '../../ui/cn.ts'
import { getShellApi } from '../platform.ts'
import { noDragStyle } from './window-drag.ts'

const captionGlyphStyle: CSSProperties = {
  fontFamily: '"Segoe Fluent Icons", "Segoe MDL2 Assets"',
  fontSize: 10,
  lineHeight: 1,
}

/**
 * The buttons that minimise, maximise and close the window on Microsoft Windows. The system draws these buttons only in
 * its own title bar, which this program doesn't use.
 */
export function CaptionButtons({ isMaximized }: { isMaximized: boolean }) {
  return (
    <div className="pointer-events-auto flex h-full shrink-0 self-start">
      <CaptionButton label="Minimize" glyph={'\uE921'} onClick={() => void getShellApi()?.minimize()} />
      <CaptionButton
        label={isMaximized ? 'Restore' : 'Maximize'}
        glyph={isMaximized ? '\uE923' : '\uE922'}
        onClick={() => void getShellApi()?.toggleMaximize()}
      />
      <CaptionButton
        label="Close"
        glyph={'\uE8BB'}
        onClick={() => void getShellApi()?.requestQuit()}
        className="hover:bg-danger hover:text-on-danger"
      />
    </div>
  )
}

interface CaptionButtonProps {
  label: string
  glyph: string
  onClick: () => void
  className?: string
}

function CaptionButton({ label, glyph, onClick, className }: CaptionButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      onClick={onClick}
      style={noDragStyle}
      className={cn(
        'grid h-full w-11 place-items-center text-ink-soft -outline-offset-2 transition-colors hover:bg-hover hover:text-ink active:bg-press',
        className,
      )}
    >
      <span aria-hidden style={captionGlyphStyle}>
        {glyph}
      </span>
    </button>
  )
}
