import { TriangleAlert, WifiOff } from 'lucide-react'
import { type FormEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useTask } from '../../state/use-task.ts'
import { Alert, AlertDescription } from '../../ui/alert.tsx'
import { Button } from '../../ui/button.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { type AutoUnlockOutcome, useEncryptionActions } from '../encryption-actions.ts'
import { ExternalLink, websitePage } from '../external-link.tsx'
import { FormError, PasswordField, ScreenHeading, SubmitButton } from '../form-parts.tsx'
import { RecoveryReset } from './recovery-reset.tsx'
import { SignInAgain } from './sign-in-again.tsx'

interface UnlockFormProps {
  userId: string
  email: string
  /** Follows every way in, also one without a password. */
  onSuccess: () => unknown
  /** What is missing while the journal itself can be opened. */
  availabilityMode?: 'offline' | 'server_unavailable' | undefined
}

/** Opens the journal: without a word if this device may, then with the password, or with the recovery phrase. */
export function UnlockForm({ userId, email, onSuccess, availabilityMode }: UnlockFormProps) {
  const { autoUnlock, hasRecoveryKey } = useEncryptionActions()
  const [view, setView] = useState<'preparing' | 'password' | 'recovery'>('preparing')
  const [notice, setNotice] = useState<string>()
  const [canRecover, setCanRecover] = useState(false)

  const reportSuccess = useRef(onSuccess)
  useEffect(() => {
    reportSuccess.current = onSuccess
  })

  useEffect(() => {
    let isMounted = true
    async function prepare() {
      const unlocked = await autoUnlock()
      if (!isMounted) return
      if (unlocked.success) return void reportSuccess.current()
      const recoverable = await hasRecoveryKey()
      if (!isMounted) return
      setCanRecover(recoverable)
      setNotice(noticeAfter(unlocked))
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
          <Notice icon={<WifiOff />}>
            You're offline. You can still unlock your journal, but sync and AI analysis are unavailable.
          </Notice>
        )}
        {availabilityMode === 'server_unavailable' && (
          <Notice icon={<TriangleAlert />}>
            Online features such as sync and AI analysis are temporarily unavailable.
          </Notice>
        )}
        {notice && <Notice icon={<TriangleAlert />}>{notice}</Notice>}
      </div>
      <PasswordUnlock
        userId={userId}
        email={email}
        onSuccess={onSuccess}
        onRecover={canRecover ? () => setView('recovery') : undefined}
        // The attempt has brought the keys anew, and with them perhaps a phrase that another device has made.
        onRefused={async () => setCanRecover(await hasRecoveryKey())}
      />
    </>
  )
}

/** Why the device did not open the journal by itself, where that is not how it should be. */
function noticeAfter({ error, reason, databaseRecoveryStarted }: AutoUnlockOutcome): string | undefined {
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

function Notice({ icon, children }: { icon: ReactNode; children: ReactNode }) {
  return (
    <Alert>
      {icon}
      <AlertDescription>{children}</AlertDescription>
    </Alert>
  )
}

/** Mostly there for an instant only, so it comes into sight late. */
function Preparing() {
  return (
    <div className="transition-opacity delay-200 duration-(--time-fade) starting:opacity-0">
      <ScreenHeading title="Preparing your journal…">Opening your private memories on this device.</ScreenHeading>
      <Spinner className="mt-7 size-5" />
    </div>
  )
}

interface PasswordUnlockProps extends Pick<UnlockFormProps, 'userId' | 'email' | 'onSuccess'> {
  /** Absent without a recovery phrase. */
  onRecover: (() => void) | undefined
  onRefused: () => void
}

function PasswordUnlock({ userId, email, onSuccess, onRecover, onRefused }: PasswordUnlockProps) {
  const { unlockEncryption } = useEncryptionActions()
  const [password, setPassword] = useState('')
  const { isRunning, error, setError, run } = useTask()
  const field = useRef<HTMLInputElement>(null)

  function submit(event: FormEvent) {
    event.preventDefault()
    if (!password) return setError('Enter your encryption password to continue.')
    void run(async () => {
      const unlocked = await unlockEncryption(userId, email, password)
      if (!unlocked.success) {
        // Ready to be typed over.
        field.current?.focus()
        field.current?.select()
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
          ref={field}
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
          <SignInAgain>
            Your session has expired, so a password that was changed on another device is not known here yet.
          </SignInAgain>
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
        <ExternalLink url={websitePage('/docs/encryption')}>Learn more</ExternalLink>
      </p>
    </>
  )
}
