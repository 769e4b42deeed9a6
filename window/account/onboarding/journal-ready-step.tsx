import { ArrowUpRight, Lock, ShieldCheck } from 'lucide-react'
import type { ReactNode } from 'react'
import { COMMUNITY_URL } from '#config/environment.ts'
import { ExternalLink } from '../external-link.tsx'
import { FormError, ScreenTitle, SubmitButton } from '../form-parts.tsx'
import { OnboardingProgress } from './step-layout.tsx'

interface JournalReadyStepProps {
  onWrite: () => void
  isCompleting: boolean
  error: string | undefined
}

export function JournalReadyStep({ onWrite, isCompleting, error }: JournalReadyStepProps) {
  return (
    <>
      <OnboardingProgress complete />
      <div className="mt-9 text-center">
        <ScreenTitle>Your journal is ready</ScreenTitle>
      </div>
      <div className="mt-8 grid gap-x-8 gap-y-6 sm:grid-cols-2">
        <Assurance icon={<Lock />} title="Your data is encrypted">
          Journal content is encrypted on your device and in sync storage.
        </Assurance>
        <Assurance icon={<ShieldCheck />} title="Your AI use stays confidential">
          AI requests are processed inside verified secure enclaves.
        </Assurance>
      </div>
      <p className="mt-8 border-line border-t pt-6 text-label text-ink-soft">
        Orvale is in beta. Your feedback helps shape what comes next.{' '}
        <ExternalLink url={COMMUNITY_URL}>
          Join the Discord community
          <ArrowUpRight className="size-3.5" />
        </ExternalLink>
      </p>
      <FormError className="mt-6">{error}</FormError>
      <SubmitButton type="button" className="mt-8" disabled={isCompleting} onClick={onWrite}>
        {isCompleting ? 'Opening your journal…' : 'Start writing'}
      </SubmitButton>
    </>
  )
}

function Assurance({ icon, title, children }: { icon: ReactNode; title: string; children: ReactNode }) {
  return (
    <section>
      <div className="text-ink-faint">{icon}</div>
      <h2 className="mt-2 text-ui font-medium text-ink">{title}</h2>
      <p className="mt-0.5 text-label text-ink-soft">{children}</p>
    </section>
  )
}
