import { zodResolver } from '@hookform/resolvers/zod'
import { Link } from '@tanstack/react-router'
import { useState } from 'react'
import { useForm } from 'react-hook-form'
import { getErrorMessage } from '#shared/error-message.ts'
import { useTask } from '../state/use-task.ts'
import { Button } from '../ui/button.tsx'
import { Form } from '../ui/form.tsx'
import { Input } from '../ui/input.tsx'
import { PasswordInput } from '../ui/password-input.tsx'
import { signUpSchema } from './account-schemas.ts'
import { AuthLayout } from './auth-layout.tsx'
import { CheckEmailPanel } from './check-email-panel.tsx'
import { ExternalLink, websiteUrl } from './external-link.tsx'
import { FormError, LabeledField, ScreenHeading, SubmitButton } from './form-parts.tsx'
import { GoogleButton } from './google-button.tsx'
import { type Credentials, useSignUp } from './session/account-mutations.ts'

export function SignUpScreen() {
  const form = useForm({
    resolver: zodResolver(signUpSchema),
    defaultValues: { email: '', password: '', confirmPassword: '' },
  })
  const { mutateAsync: signUp } = useSignUp()
  const { isRunning, error, setError, run } = useTask()
  const [registered, setRegistered] = useState<{ email: string }>()

  const submit = ({ email, password }: Credentials) =>
    run(async () => {
      try {
        setRegistered(await signUp({ email, password }))
      } catch (failure) {
        return getErrorMessage(failure, 'An error occurred')
      }
    })

  if (registered) {
    return (
      <AuthLayout>
        <CheckEmailPanel email={registered.email}>
          <Button asChild size="xl" className="w-full">
            <Link to="/sign-in">Go to sign in</Link>
          </Button>
        </CheckEmailPanel>
      </AuthLayout>
    )
  }

  return (
    <AuthLayout>
      <ScreenHeading title="Create your account">Sign up to get started with Orvale.</ScreenHeading>
      <div className="mt-8">
        <GoogleButton disabled={isRunning} onStart={() => setError(undefined)} />
      </div>
      <Form {...form}>
        <form noValidate onSubmit={form.handleSubmit(submit)} className="mt-6 grid gap-4">
          <LabeledField name="email" label="Email">
            <Input type="email" autoComplete="username" placeholder="Enter your email" />
          </LabeledField>
          <LabeledField name="password" label="Password">
            <PasswordInput autoComplete="new-password" placeholder="Enter password (min 8 characters)" />
          </LabeledField>
          <LabeledField name="confirmPassword" label="Confirm Password">
            <PasswordInput noun="confirmed password" autoComplete="new-password" placeholder="Confirm your password" />
          </LabeledField>
          <FormError>{error}</FormError>
          <SubmitButton className="mt-2" disabled={isRunning}>
            {isRunning ? 'Creating account...' : 'Create account'}
          </SubmitButton>
        </form>
      </Form>
      <p className="mt-5 text-label text-ink-faint">
        By continuing, you agree to Orvale's <ExternalLink url={websiteUrl('/terms-of-use')}>Terms of Use</ExternalLink>{' '}
        and <ExternalLink url={websiteUrl('/privacy-policy')}>Privacy Policy</ExternalLink>.
      </p>
      <p className="mt-8 text-ui text-ink-soft">
        Already have an account?{' '}
        <Link to="/sign-in" className="font-medium text-link underline-offset-4 hover:underline">
          Sign in
        </Link>
      </p>
    </AuthLayout>
  )
}
