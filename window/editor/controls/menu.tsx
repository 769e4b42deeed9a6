import { type ComponentProps as KitProps, useBlockNoteEditor } from '@blocknote/react'
import { createContext, type PointerEvent, useContext } from 'react'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '../../ui/dropdown-menu.tsx'
import type { Placement } from '../../ui/placement.ts'
import { useMenuIcon } from './icons.tsx'

type MenuProps = KitProps['Generic']['Menu']

export const editorMenuSize = 'w-max max-h-[min(20rem,var(--available-height,calc(100vh-2rem)))]'

const MenuPlacement = createContext<Placement>({})

export function EditorMenu({
  sub,
  position = 'bottom-start',
  portalElement,
  onOpenChange,
  children,
}: MenuProps['Root']) {
  const [side, align = 'center'] = position.split('-') as [Placement['side'], Placement['align']?]
  const menu = { onOpenChange: (isOpen: boolean) => onOpenChange?.(isOpen), children }
  return (
    <MenuPlacement value={{ side, align, container: portalElement }}>
      {sub ? <DropdownMenuSub {...menu} /> : <DropdownMenu modal={false} {...menu} />}
    </MenuPlacement>
  )
}

type BaseEvent = PointerEvent & { preventBaseUIHandler: () => void }

/** Opens the menu on click. If the menu opened on mouse down, the user couldn't drag the handle. */
const opensOnClick = {
  onPointerDown: (event: PointerEvent) => (event as BaseEvent).preventBaseUIHandler(),
  onMouseDown: (event: React.MouseEvent) => (event as BaseEvent).preventBaseUIHandler(),
}

export function EditorMenuTrigger({ sub, children }: MenuProps['Trigger']) {
  if (sub) return children
  return (
    <DropdownMenuTrigger asChild {...opensOnClick}>
      {children}
    </DropdownMenuTrigger>
  )
}

export function EditorMenuDropdown({ sub, children }: MenuProps['Dropdown']) {
  const editor = useBlockNoteEditor()
  const { container, side, align } = useContext(MenuPlacement)
  return sub ? (
    <DropdownMenuSubContent container={container} className={editorMenuSize}>
      {children}
    </DropdownMenuSubContent>
  ) : (
    <DropdownMenuContent
      {...{ container, side, align }}
      className={editorMenuSize}
      finalFocus={() => editor.domElement} // the button may have been deleted with its row
    >
      {children}
    </DropdownMenuContent>
  )
}

export function EditorMenuItem({ subTrigger, icon, checked, onClick, children }: MenuProps['Item']) {
  const content = (
    <>
      {useMenuIcon(children, icon)}
      {children}
    </>
  )
  if (subTrigger) return <DropdownMenuSubTrigger>{content}</DropdownMenuSubTrigger>
  if (checked === undefined) return <DropdownMenuItem onClick={onClick}>{content}</DropdownMenuItem>
  return (
    <DropdownMenuCheckboxItem checked={checked} closeOnClick onCheckedChange={onClick}>
      {content}
    </DropdownMenuCheckboxItem>
  )
}

export const EditorMenuLabel = ({ children }: MenuProps['Label']) => <DropdownMenuLabel>{children}</DropdownMenuLabel>
export const EditorMenuDivider = () => <DropdownMenuSeparator />
