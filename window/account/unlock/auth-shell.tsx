import type { ReactNode } from 'react'
import { AuthColumns } from '../auth-layout.tsx'
import { onboardingAdvice } from '../quotes.ts'
import { SignOutButton, type SignOutQuestion } from './sign-out.tsx'

/** The frame of the locked journal, with a way out for whoever can't open it. */
export function AuthShell({ children, signOut }: { children: ReactNode; signOut: SignOutQuestion }) {
  return (
    <AuthColumns lines={onboardingAdvice} action={<SignOutButton question={signOut} />}>
      {children}
    </AuthColumns>
  )
}
