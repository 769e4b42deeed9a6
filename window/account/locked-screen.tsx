export function LockedScreen() {
  return (
    <main className="grid h-full place-content-center">
      <h1 className="font-book text-h1">Your journal is locked</h1>
    </main>
  )
}
