/**
 * Shows the AI service's verification page in a frame. That page checks a document that proves which software the
 * service runs. The main process fetches the document, and this component sends it to the page.
 */

import { CircleAlert, CircleCheck } from 'lucide-react'
import { useTheme } from 'next-themes'
import { useCallback, useEffect, useRef, useState } from 'react'
import { TINFOIL_VERIFICATION_CENTER_ORIGIN } from '#config/environment.ts'
import { cn } from '../ui/cn.ts'
import { Spinner } from '../ui/spinner.tsx'

const SEND_INTERVAL_MS = 250
/** The verification document is sent up to this many times, because a page that is still loading doesn't receive it. */
const MAX_SEND_COUNT = 12

export function AiVerificationFrame({ compact = false }: { compact?: boolean }) {
  const isDark = useTheme().resolvedTheme === 'dark'
  const url = `${TINFOIL_VERIFICATION_CENTER_ORIGIN}?darkMode=${isDark}&showHeader=${!compact}`
  const { verificationDocument, hasFailed } = useVerificationDocument()
  const iframe = useRef<HTMLIFrameElement>(null)
  const [verifiedUrl, setVerifiedUrl] = useState<string>()
  const isVerified = verifiedUrl === url
  /**
   * The URL of the page in the frame. It is only set when that page has sent a message. Until then, the frame stays
   * invisible, because it could show the browser's own error page.
   */
  const [respondingUrl, setRespondingUrl] = useState<string>()
  const hasResponded = respondingUrl === url
  const [hasTimedOut, setTimedOut] = useState(false)

  const sendDocument = useCallback(() => {
    if (verificationDocument === undefined) return
    const message = { type: 'TINFOIL_VERIFICATION_DOCUMENT', document: verificationDocument }
    iframe.current?.contentWindow?.postMessage(message, TINFOIL_VERIFICATION_CENTER_ORIGIN)
  }, [verificationDocument])

  // Also runs when the URL changes, because the frame then loads a new page that hasn't received the document.
  useEffect(() => {
    sendDocument()
    setTimedOut(false)
    if (isVerified) return
    let sendCount = 1
    const timer = setInterval(() => {
      sendDocument()
      sendCount += 1
      if (sendCount < MAX_SEND_COUNT) return
      clearInterval(timer)
      setTimedOut(true)
    }, SEND_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [sendDocument, isVerified, url])

  useEffect(() => {
    const handleMessage = ({ origin, source, data }: MessageEvent) => {
      if (origin !== TINFOIL_VERIFICATION_CENTER_ORIGIN || !source || source !== iframe.current?.contentWindow) return
      setRespondingUrl(url)
      if (data?.type === 'TINFOIL_VERIFICATION_CENTER_READY') {
        setVerifiedUrl(url)
        sendDocument()
      } else if (data?.type === 'TINFOIL_REQUEST_VERIFICATION_DOCUMENT') sendDocument()
    }
    window.addEventListener('message', handleMessage)
    return () => window.removeEventListener('message', handleMessage)
  }, [sendDocument, url])

  const getState = () => {
    if (hasFailed) return 'failed'
    if (verificationDocument === undefined) return 'loading'
    return isVerified ? 'verified' : 'ready'
  }

  return (
    <div className="grid gap-3">
      <VerificationStatus state={getState()} />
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
        {hasTimedOut && !hasResponded && (
          <p className="absolute inset-0 grid place-items-center p-6 text-center text-label text-ink-soft">
            The verification page can’t be reached right now.
          </p>
        )}
        <iframe
          key={url}
          ref={iframe}
          src={url}
          title="Tinfoil Verification Center"
          loading="lazy"
          referrerPolicy="no-referrer"
          onLoad={sendDocument}
          inert={!hasResponded}
          className={cn('size-full', !hasResponded && 'opacity-0')}
        />
      </div>
    </div>
  )
}

/** Fetches the document once. To try again after an error, mount the component again. */
function useVerificationDocument(): { verificationDocument: unknown; hasFailed: boolean } {
  const [verificationDocument, setVerificationDocument] = useState<unknown>()
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => {
    let isMounted = true
    shellAPI.getAiVerificationDocument().then(
      (response) => isMounted && setVerificationDocument(response),
      (error) => {
        if (!isMounted) return
        console.error('Error loading confidential AI verification:', error)
        setFailed(true)
      },
    )
    return () => {
      isMounted = false
    }
  }, [])
  return { verificationDocument, hasFailed }
}

const stateLabels = { failed: 'Unavailable', loading: 'Loading...', ready: 'Ready', verified: 'Verified' }

function VerificationStatus({ state }: { state: keyof typeof stateLabels }) {
  return (
    <p role="status" className="flex items-center gap-2 text-label text-ink-soft">
      {state === 'failed' && <CircleAlert className="text-danger" />}
      {state === 'loading' && <Spinner role="presentation" aria-hidden />}
      {(state === 'ready' || state === 'verified') && <CircleCheck className="text-success" />}
      {stateLabels[state]}
    </p>
  )
}
