/** Stands where a page is still to be built. */
export function PlaceholderPage({ title }: { title: string }) {
  return (
    <main className="mx-auto w-full max-w-page px-8 py-16">
      <h1 className="font-book text-h1 text-ink">{title}</h1>
    </main>
  )
}
