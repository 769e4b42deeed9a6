export function ServiceUnavailableCard({ reason }: { reason: 'internet' | 'server' }) {
  return (
    <h1 className="font-book text-h2">
      {reason === 'internet' ? 'Internet Connection Required' : 'Service Temporarily Unavailable'}
    </h1>
  )
}
