/**
 * The whole window without a main process, for looking at screens. Development only: run `npx vite` and open
 * /testing/page.html, with an app state behind "?" (/testing/page.html?APP_LOCKED#/home). `fakeBridge` is there in the
 * console to answer otherwise and to send notices; a script that runs earlier can leave its own `fakeAnswers`.
 */

import type { AppStateKind } from '#shared/app-state.ts'
import { appStateSnapshot, type FakeAnswers, installFakeBridge } from './fake-bridge.ts'

const appState = (new URLSearchParams(location.search).keys().next().value ?? 'APP_UNLOCKED') as AppStateKind
const { fakeAnswers } = globalThis as { fakeAnswers?: FakeAnswers }
const fakeBridge = installFakeBridge({ 'app-state:get': () => appStateSnapshot(appState), ...fakeAnswers })
Object.assign(globalThis, { fakeBridge, appStateSnapshot })

// Only now: the window looks for its bridge as soon as it loads.
await import('../main.tsx')
