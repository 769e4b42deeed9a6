import { TriangleAlert, WifiOff } from 'lucide-react'
import { type FormEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useTask } from '../../state/use-task.ts'
import { Alert, AlertDescription } from '../../ui/alert.tsx'
import { Button } from '../../ui/button.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { type AutoUnlockOutcome, useEncryptionActions } from '../encryption-actions.ts'
import { ExternalLink, websiteUrl } from '../external-link.tsx'
import { FormError, PasswordField, ScreenHeading, SubmitButton } from '../form-parts.tsx'
import { RecoveryReset } from './recovery-reset.tsx'
import { SignInAgainAlert } from './sign-in-again.tsx'

interface UnlockFormProps {
  userId: string
  email: string
  /** Called when the journal is unlocked, even if no password was needed. */
  onSuccess: () => unknown
  /** Which connection is missing, if any. The journal can be unlocked nevertheless. */
  availabilityMode?: 'offline' | 'server_unavailable' | undefined
}

/**
 * Unlocks the journal with the password that this device remembers. If there is none, the user enters the password or
 * the recovery phrase.
 */
export function UnlockForm({ userId, email, onSuccess, availabilityMode }: UnlockFormProps) {
  const { autoUnlock, hasRecoveryKey } = useEncryptionActions()
  const [view, setView] = useState<'preparing' | 'password' | 'recovery'>('preparing')
  const [message, setMessage] = useState<string>()
  const [canRecover, setCanRecover] = useState(false)

  const latestOnSuccess = useRef(onSuccess)
  useEffect(() => {
    latestOnSuccess.current = onSuccess
  })

  useEffect(() => {
    let isMounted = true
    async function prepare() {
      const unlocked = await autoUnlock()
      if (!isMounted) return
      if (unlocked.success) return void latestOnSuccess.current()
      const hasPhrase = await hasRecoveryKey()
      if (!isMounted) return
      setCanRecover(hasPhrase)
      setMessage(getAutoUnlockMessage(unlocked))
      setView('password')
    }
    void prepare()
    return () => {
      isMounted = false
    }
  }, [autoUnlock, hasRecoveryKey])

  if (view === 'preparing') return <Preparing />
  if (view === 'recovery') return <RecoveryReset onBack={() => setView('password')} onSuccess={onSuccess} />
  return (
    <>
      <ScreenHeading title="Welcome back">Unlock your journal with your encryption password to continue.</ScreenHeading>
      <div className="mt-7 grid gap-3 empty:hidden">
        {availabilityMode === 'offline' && (
          <IconAlert icon={<WifiOff />}>
            You're offline. You can still unlock your journal, but sync and AI analysis are unavailable.
          </IconAlert>
        )}
        {availabilityMode === 'server_unavailable' && (
          <IconAlert icon={<TriangleAlert />}>
            Online features such as sync and AI analysis are temporarily unavailable.
          </IconAlert>
        )}
        {message && <IconAlert icon={<TriangleAlert />}>{message}</IconAlert>}
      </div>
      <PasswordUnlock
        userId={userId}
        email={email}
        onSuccess={onSuccess}
        onRecover={canRecover ? () => setView('recovery') : undefined}
        // Trying to unlock the journal also downloads the newest keys. Check them for a recovery phrase that another
        // device may have created.
        onRefused={async () => setCanRecover(await hasRecoveryKey())}
      />
    </>
  )
}

/** Returns a message if unlocking without a password has failed. Returns undefined if it was not even tried. */
function getAutoUnlockMessage({ error, reason, databaseRecoveryStarted }: AutoUnlockOutcome): string | undefined {
  if (error) {
    return databaseRecoveryStarted
      ? `Your journal could not be restored completely, so it remains locked. ${error}`
      : `Your journal could not be opened. Your local data was left unchanged. ${error}`
  }
  if (reason === 'provider_unavailable') {
    return "Auto-unlock couldn't run on this device. Enter your password to continue."
  }
  if (reason === 'password_rejected') {
    return 'Your saved password no longer works. Enter your current password to continue.'
  }
}

function IconAlert({ icon, children }: { icon: ReactNode; children: ReactNode }) {
  return (
    <Alert>
      {icon}
      <AlertDescription>{children}</AlertDescription>
    </Alert>
  )
}

/** Shown while the journal opens. It fades in late, because this usually takes only a moment. */
function Preparing() {
  return (
    <div className="transition-opacity delay-200 duration-(--time-fade) starting:opacity-0">
      <ScreenHeading title="Preparing your journal…">Opening your private memories on this device.</ScreenHeading>
      <Spinner className="mt-7 size-5" />
    </div>
  )
}

interface PasswordUnlockProps extends Pick<UnlockFormProps, 'userId' | 'email' | 'onSuccess'> {
  /** Undefined if there is no recovery phrase. */
  onRecover: (() => void) | undefined
  onRefused: () => void
}

function PasswordUnlock({ userId, email, onSuccess, onRecover, onRefused }: PasswordUnlockProps) {
  const { unlockEncryption } = useEncryptionActions()
  const [password, setPassword] = useState('')
  const { isRunning, error, setError, run } = useTask()
  const passwordField = useRef<HTMLInputElement>(null)

  function submit(event: FormEvent) {
    event.preventDefault()
    if (!password) return setError('Enter your encryption password to continue.')
    void run(async () => {
      const unlocked = await unlockEncryption(userId, email, password)
      if (!unlocked.success) {
        // Select the wrong password, so that the user can type over it.
        passwordField.current?.focus()
        passwordField.current?.select()
        onRefused()
        return unlocked.error || 'Orvale could not unlock your journal.'
      }
      await onSuccess()
    })
  }

  return (
    <>
      <form onSubmit={submit} className="mt-6 grid gap-5">
        <PasswordField
          ref={passwordField}
          label="Encryption password"
          noun="encryption password"
          placeholder="Enter your encryption password"
          autoComplete="current-password"
          autoFocus
          aria-invalid={error !== undefined}
          value={password}
          onChange={(event) => {
            setPassword(event.target.value)
            setError(undefined)
          }}
        />
        <FormError>{error}</FormError>
        {error && password && (
          <SignInAgainAlert>
            Your session has expired, so a password that was changed on another device is not known here yet.
          </SignInAgainAlert>
        )}
        <SubmitButton disabled={isRunning}>{isRunning ? 'Preparing your journal…' : 'Unlock journal'}</SubmitButton>
      </form>
      {onRecover && (
        <p className="mt-6 text-ui">
          <Button variant="link" disabled={isRunning} onClick={onRecover}>
            Use your recovery key
          </Button>
        </p>
      )}
      <p className="mt-3 text-label text-ink-faint">
        {onRecover
          ? 'Your recovery key can restore access if you forget this password. '
          : 'Without a recovery key, a lost encryption password cannot be recovered. '}
        <ExternalLink url={websiteUrl('/docs/encryption')}>Learn more</ExternalLink>
      </p>
    </>
  )
}
