import { ThemeProvider } from 'next-themes'
import type { ReactNode } from 'react'

const STORAGE_KEY = 'orvale:theme'

export function WindowTheme({ children }: { children: ReactNode }) {
  return (
    <ThemeProvider
      attribute="class"
      storageKey={STORAGE_KEY}
      defaultTheme="system"
      enableSystem
      disableTransitionOnChange
      // `ThemeProvider` renders a script that only works with server-side rendering. React would log a warning that the
      // script doesn't run. It doesn't do this for the type JSON.
      scriptProps={{ type: 'application/json' }}
    >
      {children}
    </ThemeProvider>
  )
}

/**
 * Applies the stored theme before anything is rendered. `ThemeProvider` only does this later, and until then the window
 * would be white even in dark mode.
 */
export function showStoredTheme(): void {
  const theme = localStorage.getItem(STORAGE_KEY) ?? 'system'
  const prefersDark = matchMedia('(prefers-color-scheme: dark)').matches
  document.documentElement.classList.toggle('dark', theme === 'dark' || (theme === 'system' && prefersDark))
}
