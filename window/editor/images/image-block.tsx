import { createImageBlockConfig, imageParse } from '@blocknote/core'
import { FilePanelExtension } from '@blocknote/core/extensions'
import { createReactBlockSpec, type ReactCustomBlockRenderProps, ResizableFileBlockWrapper } from '@blocknote/react'
import { Image } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { SUPPORTED_IMAGE_MIME_TYPES } from '#shared/attachments.ts'
import { onSyncEnded } from '../../data/sync-cycles.ts'
import { Spinner } from '../../ui/spinner.tsx'
import type { JournalBlockNoteEditor } from '../schema.ts'
import { IMAGE_UNAVAILABLE_PLACEHOLDER } from './image-sources.ts'
import { ImageUploadArea, useImageUpload } from './image-upload.tsx'

type ImageBlockProps = ReactCustomBlockRenderProps<typeof createImageBlockConfig>

export const journalImageBlock = createReactBlockSpec(createImageBlockConfig, {
  meta: { fileBlockAccept: [...SUPPORTED_IMAGE_MIME_TYPES] },
  parse: imageParse(),
  toExternalHTML: CopiedImage,
  runsBefore: ['file'],
  render: ImageBlock,
})

function ImageBlock({ block, editor }: ImageBlockProps) {
  if (!block.props.url) return <EmptyImageBlock block={block} editor={editor as unknown as JournalBlockNoteEditor} />
  const shown = { ...block, props: { ...block.props, showPreview: true } }
  return (
    // `ResizableFileBlockWrapper` expects narrower types for width and alignment than the block has.
    <ResizableFileBlockWrapper block={shown as never} editor={editor as never} buttonIcon={<Image />}>
      <StoredImage block={shown} editor={editor} />
    </ResizableFileBlockWrapper>
  )
}

/** The form in which an image is copied into other programs: only its caption, since its URL works nowhere else. */
function CopiedImage({ block }: ImageBlockProps) {
  return <p>{block.props.caption}</p>
}

function EmptyImageBlock({ block, editor }: { block: { id: string }; editor: JournalBlockNoteEditor }) {
  return (
    <div contentEditable={false} className="w-full">
      <ImageUploadArea
        {...useImageUpload(editor, block.id)}
        showHint={false}
        disabled={!editor.isEditable}
        onChoose={() => editor.getExtension(FilePanelExtension)?.showMenu(block.id)}
      />
    </div>
  )
}

function StoredImage({ block: { props }, editor }: ImageBlockProps) {
  const { url, name, previewWidth } = props
  const { source, isMissing, setElement } = useImageSource(url, editor)

  if (!source || isMissing) {
    return (
      <span
        ref={setElement}
        data-slot="missing-image"
        className="bn-visual-media grid place-items-center bg-well font-ui text-ink-faint text-note"
        contentEditable={false}
      >
        {isMissing ? 'Image unavailable' : <Spinner role="presentation" aria-hidden className="appear-late" />}
      </span>
    )
  }
  return (
    <img
      ref={setElement}
      className="bn-visual-media"
      src={source}
      alt={name}
      width={previewWidth}
      contentEditable={false}
      draggable={false}
    />
  )
}

/**
 * Loads an image when its element is first scrolled into view, since a day can contain many images that nobody looks
 * at. If the image is missing, tries again after each sync.
 */
function useImageSource(url: string, editor: ImageBlockProps['editor']) {
  const elementRef = useRef<HTMLElement>(null)
  const setElement = (element: HTMLElement | null) => {
    elementRef.current = element
  }
  const [source, setSource] = useState<string>()
  const isMissing = source === IMAGE_UNAVAILABLE_PLACEHOLDER

  useEffect(() => {
    if (isMissing) return onSyncEnded(() => void editor.resolveFileUrl?.(url).then(setSource, () => {}))
  }, [editor, url, isMissing])

  useEffect(() => {
    let isCurrent = true
    const show = (loadedSource: string) => {
      if (isCurrent) setSource(loadedSource)
    }
    const stopWaiting = callWhenVisible(elementRef.current, () => {
      editor.resolveFileUrl?.(url).then(show, () => show(IMAGE_UNAVAILABLE_PLACEHOLDER))
    })
    return () => {
      isCurrent = false
      stopWaiting()
    }
  }, [editor, url])

  return { source, isMissing, setElement }
}

/** Calls the callback once, when the element is scrolled into view. Returns a function that stops waiting for this. */
function callWhenVisible(element: HTMLElement | null, callback: () => void): () => void {
  const observer = new IntersectionObserver((changes) => {
    const isInView = changes.some(({ isIntersecting }) => isIntersecting)
    if (!isInView) return
    observer.disconnect()
    callback()
  })
  if (element) observer.observe(element)
  return () => observer.disconnect()
}
