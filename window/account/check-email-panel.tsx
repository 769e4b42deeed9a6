import { Mail } from 'lucide-react'
import type { ReactNode } from 'react'
import { ScreenHeading, ScreenIcon } from './form-parts.tsx'

/** Asks the user to open the link in the confirmation email. `children` is the button that leads to the next screen. */
export function CheckEmailPanel({ email, children }: { email: string; children: ReactNode }) {
  return (
    <>
      <ScreenIcon>
        <Mail />
      </ScreenIcon>
      <ScreenHeading title="Check your email">
        We've sent a confirmation link to your email address. Please verify your account, then sign in.
      </ScreenHeading>
      <div className="mt-7 rounded-card bg-well px-4 py-3">
        <p className="text-label text-ink-soft">Confirmation sent to:</p>
        <p className="wrap-anywhere mt-0.5 select-text text-ui font-medium text-ink">{email}</p>
      </div>
      <div className="mt-6">{children}</div>
      <p className="mt-5 text-label text-ink-faint">Can't find the email? Check your spam folder.</p>
    </>
  )
}
