import { RefreshCw, TriangleAlert, WifiOff } from 'lucide-react'
import { requestServiceStatusRefresh } from '../state/app-state-sync.ts'
import { useTask } from '../state/use-task.ts'
import { cn } from '../ui/cn.ts'
import { SubmitButton } from './form-parts.tsx'

const reasons = {
  internet: {
    Icon: WifiOff,
    title: 'Internet Connection Required',
    description: 'An internet connection is required to continue.',
    explanation: "This could be because you're setting up for the first time, or your onboarding isn't complete.",
    outlook: "Once you've completed setup, you'll be able to use the app offline anytime.",
  },
  server: {
    Icon: TriangleAlert,
    title: 'Service Temporarily Unavailable',
    description: 'Orvale services are temporarily unavailable.',
    explanation: 'Orvale needs access to Supabase to continue setup or onboarding.',
    outlook: 'Please retry in a moment. Your local data will remain available once setup is complete.',
  },
}

/**
 * The screen that is shown during the setup of a journal if the internet or the backend can't be reached. When the
 * connection is back, the app state changes and `AppStateGate` shows another screen.
 */
export function ServiceUnavailableCard({ reason }: { reason: 'internet' | 'server' }) {
  const { Icon, title, description, explanation, outlook } = reasons[reason]
  const { isRunning: isChecking, run } = useTask()

  const checkAgain = () =>
    run(async () => {
      await requestServiceStatusRefresh().catch(() => {})
      return undefined
    })

  return (
    <main className="w-full max-w-[28rem] text-center">
      <div className="mx-auto grid size-14 place-items-center rounded-full bg-danger-wash text-danger">
        <Icon className="size-6" />
      </div>
      <h1 className="mt-6 font-book text-h2 text-ink">{title}</h1>
      <p className="mt-1.5 text-lead text-ink-soft">{description}</p>
      <div className="mt-6 grid gap-2 text-balance text-ui text-ink-soft">
        <p>{explanation}</p>
        <p>{outlook}</p>
      </div>
      <SubmitButton type="button" className="mt-8" disabled={isChecking} onClick={checkAgain}>
        <RefreshCw className={cn(isChecking && 'animate-spin')} />
        {isChecking ? 'Checking availability...' : 'Retry'}
      </SubmitButton>
    </main>
  )
}
