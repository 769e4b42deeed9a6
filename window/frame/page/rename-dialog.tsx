import { type FormEvent, useState } from 'react'
import { Alert, AlertDescription } from '../../ui/alert.tsx'
import { Button } from '../../ui/button.tsx'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog.tsx'
import { Input } from '../../ui/input.tsx'

interface RenameFormProps {
  /** What has the name, in lower case. */
  thing: string
  /** As it is stored. */
  name: string | null
  canBeNameless?: boolean
  maxLength?: number
  /** The request under way, or the last one. */
  renaming: { isPending: boolean; isError: boolean }
  /** Only another name than the stored one comes here. */
  onRename: (name: string) => void
  onClose: () => void
}

export function RenameDialog({ isOpen, ...form }: RenameFormProps & { isOpen: boolean }) {
  return (
    <Dialog open={isOpen} onOpenChange={form.onClose}>
      <DialogContent>
        <RenameForm {...form} />
      </DialogContent>
    </Dialog>
  )
}

/** Drawn anew each time its dialog opens, and so begins with the stored name. */
function RenameForm({ thing, name, canBeNameless = false, maxLength, renaming, onRename, onClose }: RenameFormProps) {
  const stored = name ?? ''
  const [typed, setTyped] = useState(stored)
  const written = typed.trim()
  const isRefused = !written && !canBeNameless

  const save = (event: FormEvent) => {
    event.preventDefault()
    if (isRefused || renaming.isPending) return
    if (written === stored.trim()) onClose()
    else onRename(written)
  }
  const label = `${thing.charAt(0).toUpperCase()}${thing.slice(1)} name`

  return (
    <form onSubmit={save} className="contents">
      <DialogHeader>
        <DialogTitle>Rename {thing}</DialogTitle>
        <DialogDescription>Give this {thing} a new name.</DialogDescription>
      </DialogHeader>
      <Input
        aria-label={label}
        placeholder={label}
        maxLength={maxLength}
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
      />
      {renaming.isError && (
        <Alert variant="destructive">
          <AlertDescription>Couldn’t rename this {thing}. Please try again.</AlertDescription>
        </Alert>
      )}
      <DialogFooter>
        <DialogClose asChild>
          <Button variant="ghost">Cancel</Button>
        </DialogClose>
        <Button type="submit" disabled={isRefused || renaming.isPending}>
          {renaming.isPending ? 'Saving...' : 'Save'}
        </Button>
      </DialogFooter>
    </form>
  )
}
