import { RouterProvider } from '@tanstack/react-router'
import { lazy, StrictMode, Suspense } from 'react'
import { createRoot } from 'react-dom/client'
import './theme.css'
import { appRouter } from './router.ts'

const OnboardingPreview = lazy(async () => ({
  default: (await import('./account/onboarding-preview.tsx')).OnboardingPreview,
}))

const isDesignPreview = new URLSearchParams(location.search).get('design-preview') === 'onboarding'

createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>
    {isDesignPreview ? (
      <Suspense>
        <OnboardingPreview />
      </Suspense>
    ) : (
      <RouterProvider router={appRouter} />
    )}
  </StrictMode>,
)
