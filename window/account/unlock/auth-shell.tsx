import type { ReactNode } from 'react'
import { AuthColumns } from '../auth-layout.tsx'
import { onboardingAdvice } from '../quotes.ts'
import { SignOutButton, type SignOutConfirmation } from './sign-out.tsx'

/** The layout of the lock screen. It has a button to sign out, for users who can't unlock the journal. */
export function AuthShell({ children, signOut }: { children: ReactNode; signOut: SignOutConfirmation }) {
  return (
    <AuthColumns quotes={onboardingAdvice} action={<SignOutButton confirmation={signOut} />}>
      {children}
    </AuthColumns>
  )
}
