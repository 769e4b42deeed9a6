import { FilePanelExtension } from '@blocknote/core/extensions'
import { useUploadLoading } from '@blocknote/react'
import { ImagePlus } from 'lucide-react'
import { type ComponentProps, type DragEvent, useRef, useState } from 'react'
import {
  isSupportedImageMimeType,
  MAX_ATTACHMENT_SOURCE_BYTES,
  SUPPORTED_IMAGE_MIME_TYPES,
} from '#shared/attachments.ts'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { Spinner } from '../../ui/spinner.tsx'
import type { JournalBlockNoteEditor } from '../schema.ts'
import { UNSUPPORTED_IMAGE_MESSAGE, uploadIntoBlock, usePendingImages } from './upload.ts'

interface ImageUpload {
  loading: boolean
  error: string | null
  upload: (files: File[]) => Promise<void>
}

/** Uploads a chosen or dropped file into one image block. */
export function useImageUpload(editor: JournalBlockNoteEditor, blockId: string): ImageUpload {
  const isPending = usePendingImages(({ blockIds }) => blockIds.includes(blockId))
  const loading = useUploadLoading(blockId) || isPending
  const [error, setError] = useState<string | null>(null)

  async function upload(files: File[]) {
    const [file] = files
    if (!editor.isEditable || loading || !file) return
    const fileError = findFileError(files)
    setError(fileError)
    if (fileError) return
    try {
      await uploadIntoBlock(editor, blockId, file)
      editor.getExtension(FilePanelExtension)?.closeMenu()
    } catch {
      setError('This image could not be added. Please try again.')
    }
  }

  return { loading, error, upload }
}

function findFileError([file, ...others]: File[]): string | null {
  if (others.length > 0) return 'Choose one image at a time.'
  if (!isSupportedImageMimeType(file?.type)) return UNSUPPORTED_IMAGE_MESSAGE
  if (file && file.size > MAX_ATTACHMENT_SOURCE_BYTES) return 'Choose an image smaller than 25 MB.'
  return null
}

interface ImageUploadButtonProps extends ComponentProps<typeof Button> {
  loading: boolean
  /** Shows a single line, without the text about drag and drop. */
  compact?: boolean
}

function ImageUploadButton({ loading, compact, className, ...props }: ImageUploadButtonProps) {
  return (
    <Button
      variant="outline"
      aria-busy={loading}
      className={cn(
        'h-auto w-full border-dashed py-3 font-ui font-normal text-ink-soft',
        !compact && 'flex-col py-6',
        className,
      )}
      {...props}
    >
      {loading ? <Spinner /> : <ImagePlus className="text-ink-faint" />}
      <span>{loading ? 'Adding image…' : compact ? 'Add image' : 'Upload image'}</span>
      {!compact && <span className="text-label text-ink-faint">Or drag and drop here</span>}
    </Button>
  )
}

interface ImageUploadAreaProps extends ImageUpload {
  disabled?: boolean
  /** Whether to show which files are supported. */
  showHint?: boolean
  /** Called on a click, instead of opening the file dialog. */
  onChoose?: () => void
  panel?: boolean
}

export function ImageUploadArea({
  loading,
  error,
  upload,
  disabled = false,
  showHint = true,
  onChoose,
  panel = false,
}: ImageUploadAreaProps) {
  const input = useRef<HTMLInputElement>(null)
  const [isDraggedOver, setIsDraggedOver] = useState(false)
  const isDisabled = disabled || loading

  const handleDrag = (event: DragEvent, isOver: boolean) => {
    event.preventDefault()
    event.stopPropagation()
    setIsDraggedOver(isOver && !isDisabled)
  }

  return (
    <div className="grid gap-2">
      <ImageUploadButton
        data-slot="image-upload-area"
        data-dragging={isDraggedOver || undefined}
        className="data-dragging:border-pen data-dragging:bg-pen-wash"
        compact={!panel}
        loading={loading}
        disabled={isDisabled}
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => (onChoose ? onChoose() : input.current?.click())}
        onDragOver={(event) => handleDrag(event, true)}
        onDragLeave={() => setIsDraggedOver(false)}
        onDrop={(event) => {
          handleDrag(event, false)
          void upload([...event.dataTransfer.files])
        }}
      />
      {!onChoose && (
        <input
          ref={input}
          type="file"
          hidden
          aria-label="Choose an image"
          accept={SUPPORTED_IMAGE_MIME_TYPES.join(',')}
          onChange={({ currentTarget }) => {
            const files = [...(currentTarget.files ?? [])]
            // Reset the field. Otherwise choosing the same file again would trigger no change event.
            currentTarget.value = ''
            void upload(files)
          }}
        />
      )}
      {showHint && <p className="text-center text-note text-ink-faint">JPEG, PNG, or WebP · Up to 25 MB</p>}
      {error && (
        <p role="alert" className="text-label text-danger">
          {error}
        </p>
      )}
    </div>
  )
}
