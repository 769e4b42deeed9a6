/*
 * Builds the tree that maps paths to screens. Two routes without a path of their own sit below the
 * root: one groups the sign-in paths, the other puts the main screens inside the app layout and
 * checks the peek parameters for them. Some screens add a parser for their own parameters, while
 * the index route and the older thread paths only redirect. A route names its parent in
 * `getParentRoute` and is also listed under that parent at the end, so a new route needs both.
 */
import { createRootRoute, createRoute, redirect } from '@tanstack/react-router'
import { AppRoot } from './app-root.tsx'
import { lazyView } from './lazy-view.tsx'
import {
  parseChaptersSearch,
  parseJournalSearch,
  parsePeekSearch,
  parseReflectSearch,
  parseSettingsSearch,
} from './search-params.ts'

const rootRoute = createRootRoute({ component: AppRoot })

const indexRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: '/',
  // The redirect is thrown, not returned, so that loading stops here and goes on at the new path.
  beforeLoad: () => {
    throw redirect({ to: '/home' })
  },
})

// `AppStateGate` shows the sign-in and sign-up screens itself. These routes only make their paths valid.
const authRoute = createRoute({ getParentRoute: () => rootRoute, id: '_auth' })
const authSignInRoute = createRoute({ getParentRoute: () => authRoute, path: 'sign-in' })
const authSignupRoute = createRoute({ getParentRoute: () => authRoute, path: 'signup' })

/**
 * An `id` instead of a `path` adds no segment to the URL, so the children keep short paths such as
 * "/home". The peek parameters checked here are merged with those of the child route, which is why
 * "/journal" can carry `peekMomentId` next to its own `date`.
 */
const appRoute = createRoute({
  getParentRoute: () => rootRoute,
  id: '_app',
  validateSearch: parsePeekSearch,
  component: lazyView(() => import('./frame/app-layout.tsx'), 'AppLayout'),
})

const appHomeRoute = createRoute({
  getParentRoute: () => appRoute,
  path: 'home',
  component: lazyView(() => import('./memory/home-page.tsx'), 'HomePage'),
})

const appJournalRoute = createRoute({
  getParentRoute: () => appRoute,
  path: 'journal',
  validateSearch: parseJournalSearch,
  component: lazyView(() => import('./journal/journal-page.tsx'), 'JournalPage'),
})

const appTimelineRoute = createRoute({
  getParentRoute: () => appRoute,
  path: 'timeline',
  component: lazyView(() => import('./memory/calendar/journal-calendar-page.tsx'), 'JournalCalendarPage'),
})

/**
 * Has no component, so the router renders the matching child directly. It only supplies the
 * "/threads" prefix.
 */
const appThreadsRoute = createRoute({ getParentRoute: () => appRoute, path: 'threads' })

const appThreadsIndexRoute = createRoute({
  getParentRoute: () => appThreadsRoute,
  path: '/',
  component: lazyView(() => import('./memory/threads-page.tsx'), 'ThreadsPage'),
})

/**
 * Sends a path with only a type, such as "/threads/WORK", to the list of threads. The type is
 * lost.
 */
const appThreadsTypeIndexRoute = createRoute({
  getParentRoute: () => appThreadsRoute,
  path: '$type/',
  beforeLoad: () => {
    throw redirect({ to: '/threads' })
  },
})

/**
 * Keeps the thread ID and drops the type: "/threads/WORK/t1" becomes "/thread/t1", with "thread"
 * in the singular.
 */
const appThreadsTypeThreadIdRoute = createRoute({
  getParentRoute: () => appThreadsRoute,
  path: '$type/$threadId',
  beforeLoad: ({ params: { threadId } }) => {
    throw redirect({ to: '/thread/$threadId', params: { threadId } })
  },
})

const appThreadThreadIdRoute = createRoute({
  getParentRoute: () => appRoute,
  path: 'thread/$threadId',
  component: lazyView(() => import('./memory/thread-route-page.tsx'), 'ThreadRoutePage'),
})

const appMomentMomentIdRoute = createRoute({
  getParentRoute: () => appRoute,
  path: 'moment/$momentId',
  component: lazyView(() => import('./memory/moment-route-page.tsx'), 'MomentRoutePage'),
})

const appSynthesisRoute = createRoute({
  getParentRoute: () => appRoute,
  path: 'synthesis',
  validateSearch: parseChaptersSearch,
  component: lazyView(() => import('./chapters/chapters-page.tsx'), 'ChaptersPage'),
})

const appSettingsRoute = createRoute({
  getParentRoute: () => appRoute,
  path: 'settings',
  validateSearch: parseSettingsSearch,
  component: lazyView(() => import('./settings/settings-route-page.tsx'), 'SettingsRoutePage'),
})

const appReflectRoute = createRoute({
  getParentRoute: () => appRoute,
  path: 'reflect',
  validateSearch: parseReflectSearch,
  component: lazyView(() => import('./chat/reflect-page.tsx'), 'ReflectPage'),
})

/**
 * The nesting must agree with the `getParentRoute` of each route. A route that is missing here
 * can't be matched, even though it is declared above.
 */
export const routeTree = rootRoute.addChildren({
  indexRoute,
  authRoute: authRoute.addChildren({ authSignInRoute, authSignupRoute }),
  appRoute: appRoute.addChildren({
    appHomeRoute,
    appJournalRoute,
    appTimelineRoute,
    appThreadsRoute: appThreadsRoute.addChildren({
      appThreadsIndexRoute,
      appThreadsTypeIndexRoute,
      appThreadsTypeThreadIdRoute,
    }),
    appThreadThreadIdRoute,
    appMomentMomentIdRoute,
    appSynthesisRoute,
    appSettingsRoute,
    appReflectRoute,
  }),
})
