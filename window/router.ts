import { createHashHistory, createRouter } from '@tanstack/react-router'
import { PageNotFound, PageProblem } from './frame/page-problem.tsx'
import { routeTree } from './routes.tsx'

/** Keeps its path behind "#": the page has one address, and a reload finds the same screen. */
export const appRouter = createRouter({
  routeTree,
  history: createHashHistory(),
  defaultErrorComponent: PageProblem,
  defaultNotFoundComponent: PageNotFound,
})

declare module '@tanstack/react-router' {
  interface Register {
    router: typeof appRouter
  }
}
