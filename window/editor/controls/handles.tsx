import {
  type ComponentProps as KitProps,
  TableHandle,
  type TableHandleProps,
  TableHandlesController,
} from '@blocknote/react'
import { type ComponentProps, createContext, isValidElement, useContext, useRef } from 'react'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { replaceBlockNoteIcon } from './icons.tsx'

// The buttons beside blocks and tables, with which the user adds, drags and changes them. If a button opens a menu, the
// menu's trigger passes additional props to the button.

const quietClassName = 'font-ui text-ink-ghost hover:text-ink-soft'

export function EditorSideMenu({ children }: KitProps['SideMenu']['Root']) {
  return <div className="flex gap-0.5 pr-2">{children}</div>
}

type HandleButtonProps = KitProps['SideMenu']['Button'] & Omit<ComponentProps<'button'>, 'onClick'>

export function EditorSideMenuButton({
  className: _kitStyles,
  icon,
  label,
  children,
  onClick,
  ...props
}: HandleButtonProps) {
  // BlockNote puts the click handler of "Add block" on the icon, which can't be reached by keyboard.
  const iconClick = isValidElement<Pick<HandleButtonProps, 'onClick'>>(icon) ? icon.props.onClick : undefined
  return (
    <Button
      variant="ghost"
      size="icon-xs"
      aria-label={label}
      className={quietClassName}
      onClick={onClick ?? iconClick}
      {...props}
    >
      {replaceBlockNoteIcon(icon) ?? children}
    </Button>
  )
}

const HandleOrientation = createContext<TableHandleProps['orientation']>('row')

/** BlockNote's table handles, which also tell `EditorTableHandle` whether they belong to a row or a column. */
export function TableHandles() {
  return <TableHandlesController tableHandle={OrientedTableHandle} />
}

function OrientedTableHandle(props: TableHandleProps) {
  return (
    <HandleOrientation value={props.orientation}>
      <TableHandle {...props} />
    </HandleOrientation>
  )
}

type TableHandleButtonProps = KitProps['TableHandle']['Root'] &
  Omit<ComponentProps<'button'>, 'onDragStart' | 'onDragEnd'>

export function EditorTableHandle({
  className,
  label,
  children,
  style,
  onClick,
  onDragStart,
  ...props
}: TableHandleButtonProps) {
  const orientation = useContext(HandleOrientation)
  const wasDragged = useRef(false)
  const forgetDrag = () => {
    wasDragged.current = false
  }
  return (
    <Button
      variant="outline"
      aria-label={label ?? (orientation === 'column' ? 'Column actions' : 'Row actions')}
      data-orientation={orientation}
      className={cn(
        'h-5 w-3.5 rounded-mark border-line bg-raised px-0 text-ink-faint hover:bg-raised data-[orientation=row]:-translate-x-2',
        className,
      )}
      style={style}
      onKeyDownCapture={forgetDrag}
      onMouseDownCapture={forgetDrag}
      onDragStart={(event) => {
        wasDragged.current = true
        onDragStart(event)
      }}
      onClick={(event) => {
        if (!wasDragged.current) return onClick?.(event)
        event.preventDefault()
        forgetDrag()
      }}
      {...props}
    >
      {replaceBlockNoteIcon(children)}
    </Button>
  )
}

export function EditorTableExtendButton({ className, children, ...props }: KitProps['TableHandle']['ExtendButton']) {
  return (
    <Button
      variant="ghost"
      aria-label={className?.includes('columns') ? 'Add column' : 'Add row'}
      className="size-full min-h-5 min-w-5 rounded-mark bg-hover px-0 text-ink-faint"
      {...props}
    >
      {replaceBlockNoteIcon(children)}
    </Button>
  )
}
