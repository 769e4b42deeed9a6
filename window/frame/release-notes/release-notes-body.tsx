import { useEffect, useState } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { openInBrowser } from '../../account/external-link.tsx'
import { backendConfig } from '../../account/session/backend-client.ts'
import { fetchReleaseImage, type ReleaseImage, type ReleaseNotes } from './release-notes.ts'

const remarkPlugins = [remarkGfm]

/**
 * How to render the Markdown elements of the release notes. Headings are shown one level lower, because the dialog's
 * title is above them.
 */
const components: Components = {
  h1: 'h2',
  h2: 'h3',
  h3: 'h4',
  a: ({ href = '', children }) => {
    if (!isSafeLink(href)) return children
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

/**
 * Returns whether a link may be opened. A user name in a URL can hide where it leads:
 * `https://known.example@other.example` opens `other.example`.
 */
function isSafeLink(href: string): boolean {
  const url = URL.parse(href)
  return url?.protocol === 'https:' && !url.username && !url.password
}

export function ReleaseNotesBody({ notes }: { notes: ReleaseNotes }) {
  return (
    <>
      <div className="flow text-[0.9375rem] leading-6 text-ink">
        <Markdown remarkPlugins={remarkPlugins} skipHtml disallowedElements={['img']} components={components}>
          {notes.body}
        </Markdown>
      </div>
      {notes.screenshots.map((image) => (
        <ReleaseScreenshot key={image.path} image={image} />
      ))}
    </>
  )
}

/** Shows an image of the release notes with its caption, or nothing if it can't be loaded. */
function ReleaseScreenshot({ image: { path, alt, caption } }: { image: ReleaseImage }) {
  const [source, setSource] = useState<string>()
  useEffect(() => {
    const controller = new AbortController()
    let objectUrl: string | undefined
    fetchReleaseImage(backendConfig.supabase, path, controller.signal).then(
      (image) => {
        if (controller.signal.aborted) return
        objectUrl = URL.createObjectURL(image)
        setSource(objectUrl)
      },
      () => {},
    )
    return () => {
      controller.abort()
      setSource(undefined)
      if (objectUrl) URL.revokeObjectURL(objectUrl)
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
