import { RouterProvider } from '@tanstack/react-router'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import './theme.css'
import { ignoreAccidentalDoubleClicks } from './frame/accidental-double-clicks.ts'
import { lazyView } from './lazy-view.tsx'
import { appRouter } from './router.ts'
import { applyStoredTheme } from './window-theme.tsx'

const OnboardingPreview = lazyView(() => import('./account/onboarding-preview.tsx'), 'OnboardingPreview')

const isDesignPreview = new URLSearchParams(location.search).get('design-preview') === 'onboarding'

applyStoredTheme()
ignoreAccidentalDoubleClicks()
createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>{isDesignPreview ? <OnboardingPreview /> : <RouterProvider router={appRouter} />}</StrictMode>,
)
