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
      // The provider's script is for servers. It never runs here, and React warns of one that looks as if it should.
      scriptProps={{ type: 'application/json' }}
    >
      {children}
    </ThemeProvider>
  )
}

/** The provider marks the theme only after the first picture, which at night would be a flash. */
export function showStoredTheme(): void {
  const theme = localStorage.getItem(STORAGE_KEY) ?? 'system'
  const isNight = matchMedia('(prefers-color-scheme: dark)').matches
  document.documentElement.classList.toggle('dark', theme === 'dark' || (theme === 'system' && isNight))
}
