import { Link } from '@tanstack/react-router'

export function SignUpScreen() {
  return (
    <main className="grid h-full place-content-center justify-items-center gap-4">
      <h1 className="font-book text-h1">Create an account</h1>
      <Link to="/sign-in" className="text-ui text-link">
        Sign in
      </Link>
    </main>
  )
}
