import { getRouteApi, useRouter } from '@tanstack/react-router'
import { MomentPage } from './moment-page.tsx'

const route = getRouteApi('/_app/moment/$momentId')

export function MomentRoutePage() {
  const { momentId } = route.useParams()
  const router = useRouter()

  const closePage = () => {
    if (router.history.length > 1) router.history.back()
    else void router.navigate({ to: '/home', replace: true })
  }

  return <MomentPage momentId={momentId} closePage={closePage} />
}
