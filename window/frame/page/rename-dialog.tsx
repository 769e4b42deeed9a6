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
  /** What is being renamed, in lower case, such as "thread". */
  itemKind: string
  name: string | null
  canBeNameless?: boolean
  maxLength?: number
  renaming: { isPending: boolean; isError: boolean }
  /** Called only if the user has changed the name. */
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

/**
 * The form inside the dialog. It is mounted again each time the dialog opens, so the text field starts with the current
 * name.
 */
function RenameForm({
  itemKind: thing,
  name,
  canBeNameless = false,
  maxLength,
  renaming,
  onRename,
  onClose,
}: RenameFormProps) {
  const storedName = name ?? ''
  const [typedName, setTypedName] = useState(storedName)
  const newName = typedName.trim()
  const isNameMissing = !newName && !canBeNameless

  const save = (event: FormEvent) => {
    event.preventDefault()
    if (isNameMissing || renaming.isPending) return
    if (newName === storedName.trim()) onClose()
    else onRename(newName)
  }
  const capitalizedThing = thing.charAt(0).toUpperCase() + thing.slice(1)
  const label = `${capitalizedThing} name`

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
        value={typedName}
        onChange={(event) => setTypedName(event.target.value)}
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
        <Button type="submit" disabled={isNameMissing || renaming.isPending}>
          {renaming.isPending ? 'Saving...' : 'Save'}
        </Button>
      </DialogFooter>
    </form>
  )
}
