/**
 * Shows the window's page in a browser, without the main process, so that you can look at its screens. This is only for
 * development: run `npx vite` and open /testing/page.html. To see another app state, write its name after a "?", as in
 * /testing/page.html?APP_LOCKED#/home.
 *
 * In the browser's console, `fakeBridge` can change the answers of the fake main process and send notices to the page.
 * To change the answers before the page starts, define `fakeAnswers` in an earlier script.
 */

import type { AppStateKind } from '#shared/app-state.ts'
import { appStateSnapshot, type FakeAnswers, installFakeBridge } from './fake-bridge.ts'

const appState = (new URLSearchParams(location.search).keys().next().value ?? 'APP_UNLOCKED') as AppStateKind
const { fakeAnswers } = globalThis as { fakeAnswers?: FakeAnswers }
const fakeBridge = installFakeBridge({ 'app-state:get': () => appStateSnapshot(appState), ...fakeAnswers })
Object.assign(globalThis, { fakeBridge, appStateSnapshot })

// Import the page only now, because it needs the bridge as soon as it is loaded.
await import('../main.tsx')
