import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { RouterContextProvider } from '@tanstack/react-router'
import { useState } from 'react'
import { appRouter } from '../router.ts'
import { WindowTheme } from '../window-theme.tsx'
import { OnboardingFlow } from './onboarding-flow.tsx'

/** For looking at the onboarding screens during their design, whatever state the program is in. Development only. */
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
