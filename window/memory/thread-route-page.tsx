import { getRouteApi } from '@tanstack/react-router'
import { ThreadPage } from './thread-page.tsx'

const route = getRouteApi('/_app/thread/$threadId')

export function ThreadRoutePage() {
  return <ThreadPage threadId={route.useParams().threadId} />
}
