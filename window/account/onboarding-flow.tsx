/** `preview` walks through the same steps without asking or storing anything. */
export function OnboardingFlow(_props: { preview?: boolean }) {
  return (
    <main className="grid h-full place-content-center">
      <h1 className="font-book text-h1">Set up your journal</h1>
    </main>
  )
}
