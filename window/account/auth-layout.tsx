/** The layout of the sign-in and lock screens: a form, and in wide windows an animated panel with a quote beside it. */

import { useTheme } from 'next-themes'
import { type ReactNode, useState } from 'react'
import { AppLogo } from '../ui/app-logo.tsx'
import { Grainient } from '../ui/grainient/grainient.tsx'
import { authQuotes, pickRandomQuote } from './quotes.ts'

export function AuthLayout({ children }: { children: ReactNode }) {
  return <AuthColumns quotes={authQuotes}>{children}</AuthColumns>
}

interface AuthColumnsProps {
  children: ReactNode
  /** One of these quotes is chosen when the screen opens. */
  quotes: readonly string[]
  /** A button in the upper right corner above the form. */
  action?: ReactNode
}

export function AuthColumns({ children, quotes, action }: AuthColumnsProps) {
  const [quote] = useState(() => pickRandomQuote(quotes))
  return (
    <div className="grid h-full grid-rows-[minmax(0,1fr)] bg-page min-[900px]:grid-cols-[minmax(28rem,1.14fr)_0.86fr]">
      <div className="flex min-h-0 flex-col">
        <div className="flex h-14 shrink-0 items-center justify-end px-5">{action}</div>
        <main className="flex min-h-0 flex-1 overflow-y-auto px-6 pb-14 [scrollbar-gutter:stable_both-edges]">
          <div className="m-auto w-full max-w-form">
            {/* An error message doesn't change the vertical centring, so the fields stay in place. */}
            <div className="has-[[data-slot=alert][data-variant=destructive]]:-mb-16">{children}</div>
          </div>
        </main>
      </div>
      <AuthArtPanel advice={quote} />
    </div>
  )
}

const motionSettings = {
  timeSpeed: 0.065,
  colorBalance: 0.02,
  warpStrength: 0.82,
  warpFrequency: 2.25,
  warpSpeed: 0.26,
  warpAmplitude: 42,
  blendAngle: 32,
  blendSoftness: 0.18,
  rotationAmount: 88,
  noiseScale: 1.45,
  grainScale: 2.25,
  centerX: 0.04,
  centerY: -0.02,
  zoom: 0.76,
}

const lightColors = {
  color1: '#c5f3ff',
  color2: '#62a5ff',
  color3: '#2949f2',
  grainAmount: 0.115,
  contrast: 1.06,
  gamma: 0.98,
  saturation: 1.02,
}

const darkColors = {
  color1: '#8fdcff',
  color2: '#4388f5',
  color3: '#17319c',
  grainAmount: 0.095,
  contrast: 1.08,
  gamma: 1.02,
  saturation: 0.96,
}

export function AuthArtPanel({ advice }: { advice: string }) {
  const isDark = useTheme().resolvedTheme === 'dark'
  return (
    <aside className="pointer-events-none relative m-3 ml-0 select-none overflow-hidden rounded-sheet bg-[#5d9cff] max-[899px]:hidden dark:bg-[#173c9a]">
      <Grainient {...motionSettings} {...(isDark ? darkColors : lightColors)} className="absolute inset-0" />
      {/* Dark gradients that make the white logo and the white text readable. */}
      <div className="absolute inset-0 bg-[linear-gradient(to_top,rgb(10_22_90/62%),rgb(10_22_90/52%)_13rem,rgb(10_22_90/26%)_19rem,transparent_30rem)]" />
      <div className="absolute inset-0 bg-[radial-gradient(circle_at_0_0,rgb(23_72_200/42%),transparent_40%)]" />
      <AppLogo aria-label="Orvale" className="absolute top-9 left-9 size-[34px] text-white/90" />
      <figure className="absolute inset-x-9 bottom-10 text-white">
        <span aria-hidden className="mb-2 block h-12 font-book text-[6rem] leading-[6rem] text-white/45">
          “
        </span>
        <blockquote className="max-w-[20ch] text-balance font-book text-[2.125rem] font-light leading-[2.625rem] tracking-tight">
          {advice}
        </blockquote>
      </figure>
    </aside>
  )
}
