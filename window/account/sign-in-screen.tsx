import { zodResolver } from '@hookform/resolvers/zod'
import { Link } from '@tanstack/react-router'
import { useState } from 'react'
import { useForm } from 'react-hook-form'
import { FORGOT_PASSWORD_URL } from '#config/environment.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { useTask } from '../state/use-task.ts'
import { Button } from '../ui/button.tsx'
import { Form } from '../ui/form.tsx'
import { Input } from '../ui/input.tsx'
import { PasswordInput } from '../ui/password-input.tsx'
import { signInSchema } from './account-schemas.ts'
import { AuthLayout } from './auth-layout.tsx'
import { CheckEmailPanel } from './check-email-panel.tsx'
import { ExternalLink } from './external-link.tsx'
import { FormError, LabeledField, ScreenHeading, SubmitButton } from './form-parts.tsx'
import { GoogleButton } from './google-button.tsx'
import { type Credentials, useSignIn } from './session/account-mutations.ts'
import { CONFIRMED_EMAIL_URL, getBackendClient } from './session/backend-client.ts'

export function SignInScreen() {
  const form = useForm({ resolver: zodResolver(signInSchema), defaultValues: { email: '', password: '' } })
  const { mutateAsync: signIn } = useSignIn()
  const { isRunning, error, setError, run } = useTask()
  const [unconfirmedEmail, setUnconfirmedEmail] = useState<string>()

  const submit = (credentials: Credentials) =>
    run(async () => {
      try {
        await signIn(credentials)
      } catch (failure) {
        const message = getErrorMessage(failure, 'An error occurred')
        const isEmailUnconfirmed = message.toLowerCase().includes('email not confirmed')
        if (!isEmailUnconfirmed) return message
        setUnconfirmedEmail(credentials.email)
        void resendConfirmation(credentials.email)
      }
    })

  if (unconfirmedEmail !== undefined) {
    return (
      <AuthLayout>
        <CheckEmailPanel email={unconfirmedEmail}>
          <Button size="xl" className="w-full" onClick={() => setUnconfirmedEmail(undefined)}>
            Back to sign in
          </Button>
        </CheckEmailPanel>
      </AuthLayout>
    )
  }

  return (
    <AuthLayout>
      <ScreenHeading title="Sign in to your account">Welcome back. Sign in to access your journal.</ScreenHeading>
      <div className="mt-8">
        <GoogleButton disabled={isRunning} onStart={() => setError(undefined)} />
      </div>
      <Form {...form}>
        <form noValidate onSubmit={form.handleSubmit(submit)} className="mt-6 grid gap-4">
          <LabeledField name="email" label="Email">
            <Input type="email" autoComplete="username" placeholder="Enter your email" />
          </LabeledField>
          <LabeledField name="password" label="Password">
            <PasswordInput autoComplete="current-password" placeholder="Enter your password" />
          </LabeledField>
          <p className="-mt-1 text-right text-label">
            <ExternalLink url={FORGOT_PASSWORD_URL}>Forgot password?</ExternalLink>
          </p>
          <FormError>{error}</FormError>
          <SubmitButton disabled={isRunning}>{isRunning ? 'Signing in...' : 'Sign in'}</SubmitButton>
        </form>
      </Form>
      <p className="mt-8 text-ui text-ink-soft">
        Don't have an account?{' '}
        <Link to="/signup" className="font-medium text-link underline-offset-4 hover:underline">
          Sign up
        </Link>
      </p>
    </AuthLayout>
  )
}

async function resendConfirmation(email: string): Promise<void> {
  try {
    const { error } = await getBackendClient().resend({
      type: 'signup',
      email,
      options: { emailRedirectTo: CONFIRMED_EMAIL_URL },
    })
    if (error) throw error
  } catch (error) {
    console.error('[SignInScreen] Failed to resend the confirmation mail', error)
  }
}
