import type { ReactNode } from 'react'
import { noDragStyle } from '../../frame/title-bar/window-drag.ts'
import { Button } from '../../ui/button.tsx'
import { AuthColumns } from '../auth-layout.tsx'
import { onboardingAdvice } from '../quotes.ts'

interface AuthShellProps {
  children: ReactNode
  isPreparingLogout: boolean
  isLoggingOut: boolean
  onSignOut: () => void
}

/** The frame of the locked journal, with a way out for whoever can't open it. */
export function AuthShell({ children, isPreparingLogout, isLoggingOut, onSignOut }: AuthShellProps) {
  const label = isPreparingLogout ? 'Checking…' : isLoggingOut ? 'Signing out…' : 'Sign out'
  return (
    <AuthColumns
      lines={onboardingAdvice}
      action={
        <Button
          variant="ghost"
          size="sm"
          style={noDragStyle}
          disabled={isPreparingLogout || isLoggingOut}
          onClick={onSignOut}
        >
          {label}
        </Button>
      }
    >
      {children}
    </AuthColumns>
  )
}
