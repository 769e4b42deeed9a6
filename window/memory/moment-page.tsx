import { useNavigate } from '@tanstack/react-router'
import { NotebookText, Trash2 } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { stripMomentThreadLinksFromMarkdown } from '#shared/moment-thread-links.ts'
import { useDeleteMoment, useMomentById } from '../data/moments.ts'
import { CopyMenuItem } from '../frame/page/copy-menu-item.tsx'
import { DeletionDialog } from '../frame/page/deletion-dialog.tsx'
import { PageActionsMenu } from '../frame/page/page-actions-menu.tsx'
import { PageContainer } from '../frame/page/page-container.tsx'
import { PinMenuItem } from '../frame/page/pin-menu-item.tsx'
import { PeekDialogHeader } from '../frame/peek/peek-dialog-shell.tsx'
import { useDetailPeekNavigation } from '../frame/peek/peek-navigation.tsx'
import { useTitleBarContent } from '../frame/title-bar/title-bar-slots.tsx'
import { DropdownMenuItem, DropdownMenuSeparator } from '../ui/dropdown-menu.tsx'
import { ScrollArea } from '../ui/scroll-area.tsx'
import { MomentBody } from './moment-body.tsx'
import { CenteredNotFoundState, LoadingState } from './page-states.tsx'

interface MomentPageProps {
  momentId: string
  closePage: () => void
  onOpenFullPage?: () => void
  presentation?: 'page' | 'dialog'
}

export type ShownMoment = NonNullable<ReturnType<typeof useMomentById>['data']>

/** Shows a moment, either as a page or in a dialog over another page. */
export function MomentPage({ momentId, closePage, onOpenFullPage, presentation = 'page' }: MomentPageProps) {
  const { data: moment, isPending } = useMomentById(momentId)
  const [isDeleting, setDeleting] = useState(false)
  const actions = useMemo(
    () => moment && <MomentActions moment={moment} onDelete={() => setDeleting(true)} />,
    [moment],
  )

  const body = isPending ? (
    <LoadingState>Gathering this moment</LoadingState>
  ) : moment ? (
    <MomentBody key={moment.id} moment={moment} />
  ) : (
    <CenteredNotFoundState title="Moment not found" description="This moment may have been deleted or doesn't exist." />
  )
  return (
    <>
      {presentation === 'page' ? (
        <FullPage actions={actions}>{body}</FullPage>
      ) : (
        <PeekContent actions={actions} onOpenFullPage={onOpenFullPage}>
          {body}
        </PeekContent>
      )}
      <DeleteMomentDialog
        momentId={momentId}
        isOpen={isDeleting}
        onClose={() => setDeleting(false)}
        onDeleted={closePage}
      />
    </>
  )
}

interface FrameProps {
  actions: ReactNode
  children: ReactNode
}

function FullPage({ actions, children }: FrameProps) {
  useTitleBarContent(useMemo(() => (actions ? { actionMenuItems: actions } : undefined), [actions]))
  return (
    <main className="h-full">
      <PageContainer contentClassName="flex max-w-write flex-1 flex-col sm:px-6">{children}</PageContainer>
    </main>
  )
}

function PeekContent({ actions, onOpenFullPage, children }: FrameProps & { onOpenFullPage?: () => void }) {
  return (
    <>
      <PeekDialogHeader onOpenFullPage={onOpenFullPage}>
        {actions && <PageActionsMenu label="More moment actions">{actions}</PageActionsMenu>}
      </PeekDialogHeader>
      <ScrollArea className="flex-1">
        <div className="mx-auto flex min-h-full max-w-write flex-col px-6 pt-5 pb-14">{children}</div>
      </ScrollArea>
    </>
  )
}

function MomentActions({ moment, onDelete }: { moment: ShownMoment; onDelete: () => void }) {
  const { openEntryPeek } = useDetailPeekNavigation()
  const navigate = useNavigate()
  const { id, date, entry_id, content } = moment
  return (
    <>
      {entry_id && (
        <DropdownMenuItem onClick={() => (date ? openEntryPeek(date) : void navigate({ to: '/journal' }))}>
          <NotebookText /> See entry
        </DropdownMenuItem>
      )}
      <PinMenuItem target={{ type: 'moment', id }} unpinnedLabel="Pin" />
      <CopyMenuItem
        getMarkdown={() => stripMomentThreadLinksFromMarkdown(content ?? '')}
        failure="[MomentPage] Failed to copy moment markdown:"
      />
      <DropdownMenuSeparator />
      <DropdownMenuItem variant="destructive" onClick={onDelete}>
        <Trash2 /> Delete moment
      </DropdownMenuItem>
    </>
  )
}

interface DeleteMomentDialogProps {
  momentId: string
  isOpen: boolean
  onClose: () => void
  onDeleted: () => void
}

function DeleteMomentDialog({ momentId, isOpen, onClose, onDeleted }: DeleteMomentDialogProps) {
  const deletion = useDeleteMoment()
  const close = () => {
    onClose()
    if (deletion.isError) deletion.reset()
  }
  return (
    <DeletionDialog
      isOpen={isOpen}
      onClose={close}
      title="Delete moment"
      description="This action cannot be undone. This will permanently delete the moment. The day that it comes from keeps its text."
      failure="Couldn't delete this moment. Nothing was changed."
      deletion={deletion}
      onDelete={() =>
        deletion.mutate(
          { id: momentId },
          {
            onSuccess: () => {
              close()
              onDeleted()
            },
          },
        )
      }
    />
  )
}
