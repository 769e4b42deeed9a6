import { Link } from '@tanstack/react-router'

export function SignInScreen() {
  return (
    <main className="grid h-full place-content-center justify-items-center gap-4">
      <h1 className="font-book text-h1">Sign in</h1>
      <Link to="/signup" className="text-ui text-link">
        Create an account
      </Link>
    </main>
  )
}
