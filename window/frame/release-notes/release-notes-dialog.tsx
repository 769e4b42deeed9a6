import { useRef, useState } from 'react'
import { COMMUNITY_URL } from '#config/environment.ts'
import { openInBrowser } from '../../account/external-link.tsx'
import { useStaleDraftsToast } from '../../journal/stale-drafts-toast.tsx'
import { AppLogo } from '../../ui/app-logo.tsx'
import { Button } from '../../ui/button.tsx'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../ui/dialog.tsx'
import { Grainient } from '../../ui/grainient/grainient.tsx'
import { DiscordIcon } from './discord-icon.tsx'
import { ReleaseNotesBody } from './release-notes-body.tsx'
import { useDelayedUntilTypingPause } from './use-delayed-until-typing-pause.ts'
import { useReleaseNotes } from './use-release-notes.ts'

/**
 * Shows the release notes once after an update. The dialog waits until the reminder of unfinished entries is closed, so
 * that the two are never open together. It also waits until the user stops typing for a moment.
 */
export function ReleaseNotesDialog() {
  const { notes, hasUnseenRelease, dismiss } = useReleaseNotes()
  const { hasCompletedInitialCheck, isStaleDraftsToastOpen } = useStaleDraftsToast()
  const [palette] = useState(pickRandomPalette)
  const heading = useRef<HTMLHeadingElement>(null)
  const isOpen = useDelayedUntilTypingPause(hasUnseenRelease && hasCompletedInitialCheck && !isStaleDraftsToastOpen)
  if (!notes) return null
  return (
    <Dialog open={isOpen} onOpenChange={(isOpen) => !isOpen && dismiss()}>
      <DialogContent
        unstyled
        showCloseButton={false}
        // Focus the heading and not the "Continue" button. If the user has just pressed Enter for something else, the
        // button would close the notes unread.
        initialFocus={heading}
        className="fixed inset-0 z-50 m-auto grid h-[min(40rem,calc(100vh-4rem))] w-[min(57.5rem,calc(100vw-4rem))] overflow-hidden rounded-sheet bg-raised text-ui text-ink shadow-dialog outline-none md:grid-cols-[minmax(0,1fr)_minmax(0,23.5rem)]"
      >
        <div className="flex min-h-0 flex-col">
          <DialogTitle ref={heading} tabIndex={-1} className="px-9 pt-9 pb-4 text-h2 outline-none">
            What's new?
          </DialogTitle>
          <DialogDescription className="sr-only">{notes.summary}</DialogDescription>
          <div className="min-h-0 flex-1 overflow-y-auto px-9 pb-8 -outline-offset-2 mask-b-from-90% [scrollbar-width:none]">
            <ReleaseNotesBody notes={notes} />
          </div>
          <div className="flex items-center justify-between gap-4 px-9 pt-4 pb-7">
            <button
              type="button"
              onClick={() => openInBrowser(COMMUNITY_URL)}
              className="-ml-0.5 flex items-center gap-2 rounded-mark text-left text-label text-ink-soft hover:text-ink"
            >
              <DiscordIcon />
              Join the Orvale Discord community
            </button>
            <Button size="lg" onClick={dismiss}>
              Continue
            </Button>
          </div>
        </div>
        <TitleArtwork title={notes.title} palette={palette} />
      </DialogContent>
    </Dialog>
  )
}

interface Palette {
  ground: string
  gradient: [string, string, string]
  /**
   * `centre` and `foot` darken the middle and the bottom of the gradient, so that the white title is always readable.
   */
  centre: string
  foot: string
}

const palettes: [Palette, ...Palette[]] = [
  { ground: '#b4472f', gradient: ['#f7b488', '#d0593c', '#7a1c46'], centre: '#76142e', foot: '#460a28' },
  { ground: '#1f7480', gradient: ['#93dac4', '#1f7f88', '#123c69'], centre: '#06384c', foot: '#082242' },
  { ground: '#5c46b8', gradient: ['#dcaee6', '#7354ca', '#2b2385'], centre: '#30208c', foot: '#140e50' },
  { ground: '#2a62d0', gradient: ['#93cdf8', '#2d6be0', '#1b2ca4'], centre: '#123098', foot: '#0c1660' },
]

function pickRandomPalette(): Palette {
  const index = Math.floor(Math.random() * palettes.length)
  return palettes[index] ?? palettes[0]
}

const gradientOptions = {
  timeSpeed: 0.07,
  colorBalance: 0.04,
  warpStrength: 0.85,
  warpFrequency: 2.3,
  warpSpeed: 0.28,
  warpAmplitude: 44,
  blendAngle: 28,
  blendSoftness: 0.2,
  rotationAmount: 96,
  noiseScale: 1.5,
  grainAmount: 0.09,
  grainScale: 2.2,
  contrast: 1.08,
  gamma: 1.02,
  saturation: 0.98,
  centerX: 0.03,
  centerY: -0.02,
  zoom: 0.78,
}

function TitleArtwork({ title, palette: { ground, gradient, centre, foot } }: { title: string; palette: Palette }) {
  const [color1, color2, color3] = gradient
  const shades = [
    `radial-gradient(90% 52% at 50% 52%, color-mix(in srgb, ${centre} 82%, transparent), transparent)`,
    `linear-gradient(to top, color-mix(in srgb, ${foot} 50%, transparent), transparent 46%)`,
  ]
  return (
    <div
      className="relative m-2 ml-0 grid select-none place-items-center overflow-hidden rounded-control max-md:hidden"
      style={{ background: ground }}
    >
      <Grainient {...gradientOptions} {...{ color1, color2, color3 }} className="absolute inset-0" />
      <div className="absolute inset-0" style={{ background: shades.join(', ') }} />
      <div className="relative grid justify-items-center gap-5 px-8 text-center text-white">
        <AppLogo className="size-11 text-white" />
        <p className="max-w-[14ch] text-balance font-book text-[2.125rem] font-light leading-[2.5rem] tracking-tight">
          {title}
        </p>
      </div>
    </div>
  )
}
