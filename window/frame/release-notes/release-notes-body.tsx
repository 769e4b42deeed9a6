import { useEffect, useState } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { openInBrowser } from '../../account/external-link.tsx'
import { backendConfig } from '../../account/session/backend-client.ts'
import { fetchReleasePicture, type ReleaseNotes, type ReleasePicture } from './release-notes.ts'

const plugins = [remarkGfm]

/** The dialog's own title stands above these headings. */
const components: Components = {
  h1: 'h2',
  h2: 'h3',
  h3: 'h4',
  a: ({ href = '', children }) => {
    if (!isTrustworthy(href)) return children
    return (
      <a
        href={href}
        onClick={(event) => {
          event.preventDefault()
          openInBrowser(href)
        }}
      >
        {children}
      </a>
    )
  },
}

/** A name before the host makes an address look like another one. */
function isTrustworthy(address: string): boolean {
  const url = URL.parse(address)
  return url?.protocol === 'https:' && !url.username && !url.password
}

export function ReleaseNotesBody({ notes }: { notes: ReleaseNotes }) {
  return (
    <>
      <div className="flow text-[0.9375rem] leading-6 text-ink">
        <Markdown remarkPlugins={plugins} skipHtml disallowedElements={['img']} components={components}>
          {notes.body}
        </Markdown>
      </div>
      {notes.screenshots.map((image) => (
        <ReleaseScreenshot key={image.path} image={image} />
      ))}
    </>
  )
}

/** Nothing, when it can't be had. */
function ReleaseScreenshot({ image: { path, alt, caption } }: { image: ReleasePicture }) {
  const [source, setSource] = useState<string>()
  useEffect(() => {
    const leaving = new AbortController()
    let address: string | undefined
    fetchReleasePicture(backendConfig.supabase, path, leaving.signal).then(
      (picture) => {
        if (leaving.signal.aborted) return
        address = URL.createObjectURL(picture)
        setSource(address)
      },
      () => {},
    )
    return () => {
      leaving.abort()
      setSource(undefined)
      if (address) URL.revokeObjectURL(address)
    }
  }, [path])
  if (!source) return null
  return (
    <figure className="mt-5">
      <img src={source} alt={alt} className="w-full rounded-control shadow-[0_0_0_1px_var(--color-line)]" />
      <figcaption className="mt-2 text-label text-ink-faint">{caption}</figcaption>
    </figure>
  )
}
