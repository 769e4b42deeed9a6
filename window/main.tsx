import { RouterProvider } from '@tanstack/react-router'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import './theme.css'
import { ignoreStraySecondClicks } from './frame/second-clicks.ts'
import { lazyView } from './lazy-view.tsx'
import { appRouter } from './router.ts'
import { showStoredTheme } from './window-theme.tsx'

const OnboardingPreview = lazyView(() => import('./account/onboarding-preview.tsx'), 'OnboardingPreview')

const isDesignPreview = new URLSearchParams(location.search).get('design-preview') === 'onboarding'

showStoredTheme()
ignoreStraySecondClicks()
createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>{isDesignPreview ? <OnboardingPreview /> : <RouterProvider router={appRouter} />}</StrictMode>,
)
