import { createImageBlockConfig, imageParse } from '@blocknote/core'
import { FilePanelExtension } from '@blocknote/core/extensions'
import { createReactBlockSpec, type ReactCustomBlockRenderProps, ResizableFileBlockWrapper } from '@blocknote/react'
import { Image } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { SUPPORTED_IMAGE_MIME_TYPES } from '#shared/attachments.ts'
import { onSyncEnded } from '../../data/sync-cycles.ts'
import { Spinner } from '../../ui/spinner.tsx'
import type { JournalKitEditor } from '../schema.ts'
import { UNAVAILABLE } from './image-sources.ts'
import { ImageUploadArea, useImageUpload } from './image-upload.tsx'

type ImageBlockProps = ReactCustomBlockRenderProps<typeof createImageBlockConfig>

export const journalImageBlock = createReactBlockSpec(createImageBlockConfig, {
  meta: { fileBlockAccept: [...SUPPORTED_IMAGE_MIME_TYPES] },
  parse: imageParse(),
  toExternalHTML: ImageElsewhere,
  runsBefore: ['file'],
  render: ImageBlock,
})

function ImageBlock({ block, editor }: ImageBlockProps) {
  if (!block.props.url) return <EmptyImageBlock block={block} editor={editor as unknown as JournalKitEditor} />
  const shown = { ...block, props: { ...block.props, showPreview: true } }
  return (
    // The wrapper's types know numbers and "left" only where the block's own have undefined and all alignments.
    <ResizableFileBlockWrapper block={shown as never} editor={editor as never} buttonIcon={<Image />}>
      <Picture block={shown} editor={editor} />
    </ResizableFileBlockWrapper>
  )
}

/** In a mail or another program, the image's address would lead nowhere. Only the words under it go there. */
function ImageElsewhere({ block }: ImageBlockProps) {
  return <p>{block.props.caption}</p>
}

/** Waits for its image. */
function EmptyImageBlock({ block, editor }: { block: { id: string }; editor: JournalKitEditor }) {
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

/** Reads its image when it first comes into view: a day can hold many, and few are looked at. */
function Picture({ block: { props }, editor }: ImageBlockProps) {
  const { url, name, previewWidth } = props
  const place = useRef<HTMLElement>(null)
  const keepPlace = (element: HTMLElement | null) => {
    place.current = element
  }
  const [source, setSource] = useState<string>()
  const isMissing = source === UNAVAILABLE

  useEffect(() => {
    if (isMissing) return onSyncEnded(() => void editor.resolveFileUrl?.(url).then(setSource, () => {}))
  }, [editor, url, isMissing])

  useEffect(() => {
    let isCurrent = true
    const show = (found: string) => {
      if (isCurrent) setSource(found)
    }
    const sight = new IntersectionObserver((changes) => {
      if (!changes.some((change) => change.isIntersecting)) return
      sight.disconnect()
      editor.resolveFileUrl?.(url).then(show, () => show(UNAVAILABLE))
    })
    if (place.current) sight.observe(place.current)
    return () => {
      isCurrent = false
      sight.disconnect()
    }
  }, [editor, url])

  if (!source || isMissing) {
    return (
      <span
        ref={keepPlace}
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
      ref={keepPlace}
      className="bn-visual-media"
      src={source}
      alt={name}
      width={previewWidth}
      contentEditable={false}
      draggable={false}
    />
  )
}
