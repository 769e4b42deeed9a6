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
      // `ThemeProvider` renders a script that only runs if the page comes from a server, and React logs a warning about
      // it. With the type `application/json`, React doesn't log this warning.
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
export function applyStoredTheme(): void {
  const theme = localStorage.getItem(STORAGE_KEY) ?? 'system'
  const prefersDark = matchMedia('(prefers-color-scheme: dark)').matches
  const isDark = theme === 'dark' || (theme === 'system' && prefersDark)
  document.documentElement.classList.toggle('dark', isDark)
}
