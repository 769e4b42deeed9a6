/** The AI service's own page that proves what runs behind it, fed with the proof that the main process has fetched. */

import { CircleAlert, CircleCheck } from 'lucide-react'
import { useTheme } from 'next-themes'
import { useCallback, useEffect, useRef, useState } from 'react'
import { VERIFICATION_CENTER_ORIGIN } from '#config/environment.ts'
import { cn } from '../ui/cn.ts'
import { Spinner } from '../ui/spinner.tsx'

const POST_INTERVAL_MS = 250
/** A page that is still loading hears nothing, so the proof is posted more than once. */
const MAX_POSTS = 12

export function AiVerificationFrame({ compact = false }: { compact?: boolean }) {
  const isNight = useTheme().resolvedTheme === 'dark'
  const address = `${VERIFICATION_CENTER_ORIGIN}?darkMode=${isNight}&showHeader=${!compact}`
  const { proof, hasFailed } = useProof()
  const frame = useRef<HTMLIFrameElement>(null)
  const [readyAddress, setReadyAddress] = useState<string>()
  const isReady = readyAddress === address
  /** Only a page that was heard is shown. Without a connection it would be the browser's own error page. */
  const [speakingAddress, setSpeakingAddress] = useState<string>()
  const isSpeaking = speakingAddress === address
  const [isSilent, setSilent] = useState(false)

  const post = useCallback(() => {
    if (proof === undefined) return
    const message = { type: 'TINFOIL_VERIFICATION_DOCUMENT', document: proof }
    frame.current?.contentWindow?.postMessage(message, VERIFICATION_CENTER_ORIGIN)
  }, [proof])

  // Another address is another page, which has heard nothing yet.
  useEffect(() => {
    post()
    setSilent(false)
    if (isReady) return
    let posts = 1
    const timer = setInterval(() => {
      post()
      posts += 1
      if (posts < MAX_POSTS) return
      clearInterval(timer)
      setSilent(true)
    }, POST_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [post, isReady, address])

  useEffect(() => {
    const listen = ({ origin, source, data }: MessageEvent) => {
      if (origin !== VERIFICATION_CENTER_ORIGIN || !source || source !== frame.current?.contentWindow) return
      setSpeakingAddress(address)
      if (data?.type === 'TINFOIL_VERIFICATION_CENTER_READY') {
        setReadyAddress(address)
        post()
      } else if (data?.type === 'TINFOIL_REQUEST_VERIFICATION_DOCUMENT') post()
    }
    window.addEventListener('message', listen)
    return () => window.removeEventListener('message', listen)
  }, [post, address])

  return (
    <div className="grid gap-3">
      <VerificationStatus
        state={hasFailed ? 'failed' : proof === undefined ? 'loading' : isReady ? 'verified' : 'ready'}
      />
      {hasFailed && (
        <p role="alert" className="text-label text-danger">
          Orvale could not load fresh verification data from the Tinfoil proxy right now. Close and reopen this dialog
          to try again.
        </p>
      )}
      <div
        className="relative overflow-hidden rounded-card border border-line bg-well"
        style={{ height: compact ? 'min(300px, 45dvh)' : 'min(500px, 55dvh)' }}
      >
        {isSilent && !isSpeaking && (
          <p className="absolute inset-0 grid place-items-center p-6 text-center text-label text-ink-soft">
            The verification page can’t be reached right now.
          </p>
        )}
        <iframe
          key={address}
          ref={frame}
          src={address}
          title="Tinfoil Verification Center"
          loading="lazy"
          referrerPolicy="no-referrer"
          onLoad={post}
          inert={!isSpeaking}
          className={cn('size-full', !isSpeaking && 'opacity-0')}
        />
      </div>
    </div>
  )
}

/** Asked for once: a new attempt takes a new frame. */
function useProof(): { proof: unknown; hasFailed: boolean } {
  const [proof, setProof] = useState<unknown>()
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => {
    let isCurrent = true
    shellAPI.getAiVerificationDocument().then(
      (answer) => isCurrent && setProof(answer),
      (error) => {
        if (!isCurrent) return
        console.error('Error loading confidential AI verification:', error)
        setFailed(true)
      },
    )
    return () => {
      isCurrent = false
    }
  }, [])
  return { proof, hasFailed }
}

const states = { failed: 'Unavailable', loading: 'Loading...', ready: 'Ready', verified: 'Verified' }

function VerificationStatus({ state }: { state: keyof typeof states }) {
  return (
    <p role="status" className="flex items-center gap-2 text-label text-ink-soft">
      {state === 'failed' && <CircleAlert className="text-danger" />}
      {state === 'loading' && <Spinner role="presentation" aria-hidden />}
      {(state === 'ready' || state === 'verified') && <CircleCheck className="text-success" />}
      {states[state]}
    </p>
  )
}
