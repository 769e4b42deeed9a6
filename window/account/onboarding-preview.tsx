import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { RouterContextProvider } from '@tanstack/react-router'
import { useState } from 'react'
import { appRouter } from '../router.ts'
import { WindowTheme } from '../window-theme.tsx'
import { OnboardingFlow } from './onboarding-flow.tsx'

/** Shows the onboarding screens without an account, for work on their design. Only used in development. */
export function OnboardingPreview() {
  const [queryClient] = useState(() => new QueryClient())
  return (
    <QueryClientProvider client={queryClient}>
      <RouterContextProvider router={appRouter}>
        <WindowTheme>
          <div className="flex h-screen flex-col bg-page">
            <OnboardingFlow preview />
          </div>
        </WindowTheme>
      </RouterContextProvider>
    </QueryClientProvider>
  )
}
