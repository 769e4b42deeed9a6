import { createHashHistory, createRouter } from '@tanstack/react-router'
import { PageError, PageNotFound } from './frame/page-errors.tsx'
import { routeTree } from './routes.tsx'

/**
 * The router of the page. It keeps the route behind "#" in the URL, so the page always has the same address, and a
 * reload shows the same screen again.
 */
export const appRouter = createRouter({
  routeTree,
  history: createHashHistory(),
  defaultErrorComponent: PageError,
  defaultNotFoundComponent: PageNotFound,
})

declare module '@tanstack/react-router' {
  interface Register {
    router: typeof appRouter
  }
}
