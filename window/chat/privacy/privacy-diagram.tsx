const DESCRIPTION =
  'Your password unlocks chats on your device. Chat content is encrypted before cloud backup. An encrypted connection carries messages to confidential AI, where secure hardware keeps them private from providers.'

export function PrivacyDiagram() {
  return (
    <div role="img" aria-label={DESCRIPTION} className="rounded-card bg-desk">
      <svg aria-hidden viewBox="0 0 820 260" className="w-full max-sm:hidden">
        <PasswordArrow x={64} y={34} />
        <g transform="translate(64 92)">
          <DeviceGlyph />
        </g>
        <Caption x={152} y={222} title="Your device" lines={['Your key stays with you']} />
        <Connector path="M262 138 C 360 138, 380 70, 500 70" />
        <Connector path="M262 158 C 360 158, 380 192, 500 192" />
        <g transform="translate(520 28)">
          <CloudGlyph />
        </g>
        <Caption x={660} y={66} title="Encrypted backup" lines={['Stored encrypted', 'on the server']} anchor="start" />
        <g transform="translate(530 152)">
          <ChipGlyph />
        </g>
        <Caption
          x={660}
          y={188}
          title="Confidential AI"
          lines={['Processed inside', 'secure hardware']}
          anchor="start"
        />
      </svg>
      <svg aria-hidden viewBox="0 0 340 300" className="w-full sm:hidden">
        <PasswordArrow x={24} y={30} />
        <g transform="translate(16 84) scale(0.72)">
          <DeviceGlyph />
        </g>
        <Caption x={80} y={186} title="Your device" lines={['Your key stays', 'with you']} />
        <Connector path="M158 116 C 184 116, 178 64, 206 64" />
        <Connector path="M158 132 C 184 132, 178 204, 206 204" />
        <g transform="translate(220 30) scale(0.72)">
          <CloudGlyph />
        </g>
        <Caption x={264} y={110} title="Encrypted backup" lines={['Stored encrypted', 'on the server']} />
        <g transform="translate(226 172) scale(0.72)">
          <ChipGlyph />
        </g>
        <Caption x={264} y={252} title="Confidential AI" lines={['Processed inside', 'secure hardware']} />
      </svg>
    </div>
  )
}

interface CaptionProps {
  x: number
  y: number
  title: string
  lines: string[]
  anchor?: 'start' | 'middle'
}

function Caption({ x, y, title, lines, anchor = 'middle' }: CaptionProps) {
  return (
    <text textAnchor={anchor} className="fill-ink-soft text-label">
      <tspan x={x} y={y} className="fill-ink font-medium">
        {title}
      </tspan>
      {lines.map((line) => (
        <tspan key={line} x={x} dy={17} className="text-note">
          {line}
        </tspan>
      ))}
    </text>
  )
}

/** The drawing of a key with the label "Your password", and an arrow that points down to the drawing of the device. */
function PasswordArrow({ x, y }: { x: number; y: number }) {
  return (
    <g transform={`translate(${x} ${y})`} fill="none" strokeWidth="1.75" strokeLinecap="round" strokeLinejoin="round">
      <g className="stroke-link">
        <circle cx="5" cy="0" r="4.5" />
        <path d="M9.5 0 H20 M16 0 V4 M20 0 V3" />
      </g>
      <text x="30" y="4.5" className="fill-ink stroke-none text-label font-medium">
        Your password
      </text>
      <path d="M10 14 V42 M5 37 L10 42 L15 37" className="stroke-ink-ghost" />
    </g>
  )
}

/** An arrow that follows `path`. */
function Connector({ path }: { path: string }) {
  const [endX = 0, endY = 0] = path.split(/[ ,]+/).slice(-2).map(Number)
  return (
    <g fill="none" strokeLinecap="round" strokeLinejoin="round">
      <path d={path} strokeWidth="12" className="stroke-pen-wash" />
      <path d={path} strokeWidth="1.75" className="stroke-link" />
      <path
        d={`M${endX - 6} ${endY - 5} L${endX} ${endY} L${endX - 6} ${endY + 5}`}
        strokeWidth="1.75"
        className="stroke-link"
      />
    </g>
  )
}

const outlineClassName = 'fill-raised stroke-ink-soft [stroke-linejoin:round] [stroke-width:1.75]'

function DeviceGlyph() {
  return (
    <g>
      <rect x="18" y="0" width="140" height="88" rx="8" className={outlineClassName} />
      <path
        d="M32 18 H92 M32 32 H112 M32 46 H80"
        className="stroke-ink-ghost [stroke-linecap:round] [stroke-width:3]"
      />
      <path d="M0 92 H176 L168 104 H8 Z" className={outlineClassName} />
      <g transform="translate(118 48)">
        <circle cx="14" cy="14" r="19" className="fill-page" />
        <LockGlyph />
      </g>
    </g>
  )
}

function CloudGlyph() {
  return (
    <g>
      <path
        d="M28 76 C 6 76, -4 50, 16 40 C 16 16, 48 4, 64 22 C 84 10, 110 26, 104 46 C 122 54, 114 76, 96 76 Z"
        className={outlineClassName}
      />
      <g transform="translate(45 34)">
        <LockGlyph />
      </g>
    </g>
  )
}

function ChipGlyph() {
  const pins = [16, 32, 48, 64]
  return (
    <g>
      {pins.map((position) => (
        <path
          key={position}
          d={`M${position + 5} -8 V0 M${position + 5} 80 V88 M-3 ${position} H5 M85 ${position} H93`}
          className="stroke-ink-ghost [stroke-linecap:round] [stroke-width:2.5]"
        />
      ))}
      <rect x="5" y="0" width="80" height="80" rx="10" className={outlineClassName} />
      <path d="M45 18 L64 25 V40 C 64 52, 55 59, 45 63 C 35 59, 26 52, 26 40 V25 Z" className="fill-pen" />
      <path
        d="M37 40 L43 46 L54 34"
        fill="none"
        className="stroke-on-pen [stroke-linecap:round] [stroke-linejoin:round] [stroke-width:2.5]"
      />
    </g>
  )
}

/** A padlock, 28 units wide. */
function LockGlyph() {
  return (
    <g>
      <path d="M8 13 V9 a6 6 0 0 1 12 0 V13" fill="none" className="stroke-link [stroke-width:2]" />
      <rect x="5" y="12" width="18" height="14" rx="3.5" className="fill-pen" />
      <circle cx="14" cy="19" r="1.75" className="fill-on-pen" />
    </g>
  )
}
