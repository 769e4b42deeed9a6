export function DiscordIcon() {
  return (
    <svg role="img" aria-hidden viewBox="0 0 24 24" fill="currentColor" className="size-4 shrink-0">
      <title>Discord</title>
      <path
        fillRule="evenodd"
        d="M8.6 4.5 9.3 6a17 17 0 0 1 5.4 0l.7-1.5c1.5.2 2.9.7 4.2 1.4 2 3.1 2.9 6.7 2.5 10.7-1.5 1.2-3.2 2-5 2.5l-1.2-1.9c.6-.2 1.2-.5 1.7-.9-3.5 1.6-7.7 1.6-11.2 0 .5.4 1.1.7 1.7.9l-1.2 1.9c-1.8-.5-3.5-1.3-5-2.5-.4-4 .5-7.6 2.5-10.7 1.3-.7 2.7-1.2 4.2-1.4ZM8.7 14.6c1 0 1.8-.9 1.8-2s-.8-2-1.8-2-1.8.9-1.8 2 .8 2 1.8 2Zm6.6 0c1 0 1.8-.9 1.8-2s-.8-2-1.8-2-1.8.9-1.8 2 .8 2 1.8 2Z"
      />
    </svg>
  )
}
