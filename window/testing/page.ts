/**
 * Shows the whole page without a main process, to look at the screens. Development only: run `npx vite` and open
 * /testing/page.html. An app state can follow the "?", as in /testing/page.html?APP_LOCKED#/home. In the browser's
 * console, `fakeBridge` changes the answers and sends notices. A script that runs before this one can define
 * `fakeAnswers`.
 */

import type { AppStateKind } from '#shared/app-state.ts'
import { appStateSnapshot, type FakeAnswers, installFakeBridge } from './fake-bridge.ts'

const appState = (new URLSearchParams(location.search).keys().next().value ?? 'APP_UNLOCKED') as AppStateKind
const { fakeAnswers } = globalThis as { fakeAnswers?: FakeAnswers }
const fakeBridge = installFakeBridge({ 'app-state:get': () => appStateSnapshot(appState), ...fakeAnswers })
Object.assign(globalThis, { fakeBridge, appStateSnapshot })

// Import the page only now, because it needs the bridge as soon as it is loaded.
await import('../main.tsx')
