import type { Dictionary } from '@blocknote/core'
import { useDictionary } from '@blocknote/react'
import {
  AlignCenter,
  AlignJustify,
  AlignLeft,
  AlignRight,
  ArrowDownToLine,
  ArrowLeftToLine,
  ArrowRightToLine,
  ArrowUpToLine,
  Bold,
  ChevronDown,
  Code,
  Combine,
  GripVertical,
  Heading1,
  Heading2,
  Heading3,
  Image,
  IndentDecrease,
  IndentIncrease,
  Italic,
  Link,
  List,
  ListChecks,
  ListCollapse,
  ListOrdered,
  type LucideIcon,
  Minus,
  Palette,
  PanelLeft,
  PanelTop,
  Pilcrow,
  Plus,
  Smile,
  Split,
  Strikethrough,
  Table,
  TextQuote,
  Trash2,
  Underline,
} from 'lucide-react'
import { isValidElement, type ReactNode } from 'react'

// Replaces BlockNote's own icons, so that all icons have the same style. Most icons are found by the label of their
// button or menu item.

type IconMap = Record<string, LucideIcon>

const getToolbarIcons = ({ formatting_toolbar: names }: Dictionary): IconMap => ({
  [names.bold.tooltip]: Bold,
  [names.italic.tooltip]: Italic,
  [names.underline.tooltip]: Underline,
  [names.strike.tooltip]: Strikethrough,
  [names.code.tooltip]: Code,
  [names.link.tooltip]: Link,
  [names.nest.tooltip]: IndentIncrease,
  [names.unnest.tooltip]: IndentDecrease,
  [names.align_left.tooltip]: AlignLeft,
  [names.align_center.tooltip]: AlignCenter,
  [names.align_right.tooltip]: AlignRight,
  [names.align_justify.tooltip]: AlignJustify,
  [names.table_cell_merge.tooltip]: Combine,
  [names.file_delete.tooltip.image ?? '']: Trash2,
})

const getMenuIcons = ({ drag_handle, table_handle }: Dictionary): IconMap => ({
  [drag_handle.delete_menuitem]: Trash2,
  [drag_handle.colors_menuitem]: Palette,
  [drag_handle.header_row_menuitem]: PanelTop,
  [drag_handle.header_column_menuitem]: PanelLeft,
  [table_handle.delete_row_menuitem]: Trash2,
  [table_handle.delete_column_menuitem]: Trash2,
  [table_handle.add_above_menuitem]: ArrowUpToLine,
  [table_handle.add_below_menuitem]: ArrowDownToLine,
  [table_handle.add_left_menuitem]: ArrowLeftToLine,
  [table_handle.add_right_menuitem]: ArrowRightToLine,
  [table_handle.background_color_menuitem]: Palette,
  [table_handle.split_cell_menuitem]: Split,
  [table_handle.merge_cells_menuitem]: Combine,
})

export const slashItemIcons: IconMap = {
  heading: Heading1,
  heading_2: Heading2,
  heading_3: Heading3,
  quote: TextQuote,
  toggle_list: ListCollapse,
  numbered_list: ListOrdered,
  bullet_list: List,
  check_list: ListChecks,
  paragraph: Pilcrow,
  table: Table,
  image: Image,
  emoji: Smile,
  divider: Minus,
}

const getBlockIcons = ({ slash_menu: names }: Dictionary): IconMap => ({
  [names.paragraph.title]: Pilcrow,
  [names.heading.title]: Heading1,
  [names.heading_2.title]: Heading2,
  [names.heading_3.title]: Heading3,
  [names.bullet_list.title]: List,
  [names.numbered_list.title]: ListOrdered,
})

/** Our icons. Each key is the `data-test` attribute of the BlockNote icon that is replaced. */
const iconsByDataTest: IconMap = {
  dragHandle: GripVertical,
  dragHandleAdd: Plus,
  tableHandle: GripVertical,
  tableCellHandle: ChevronDown,
  extendButton: Plus,
}

export function useToolbarIcon(label: string | undefined, fallbackIcon: ReactNode): ReactNode {
  const icons = getToolbarIcons(useDictionary())
  return renderIcon(icons[label ?? ''], fallbackIcon)
}

export function useMenuIcon(text: ReactNode, fallbackIcon: ReactNode): ReactNode {
  const icons = getMenuIcons(useDictionary())
  return renderIcon(typeof text === 'string' ? icons[text] : undefined, fallbackIcon)
}

export function useBlockTypeIcon(name: string, fallbackIcon: ReactNode): ReactNode {
  const icons = getBlockIcons(useDictionary())
  return renderIcon(icons[name], fallbackIcon)
}

/** Returns our replacement for an icon of BlockNote, or the given icon if we have no replacement. */
export function replaceBlockNoteIcon(icon: ReactNode): ReactNode {
  const dataTest = isValidElement<{ 'data-test'?: string }>(icon) ? icon.props['data-test'] : undefined
  return renderIcon(iconsByDataTest[dataTest ?? ''], icon)
}

const renderIcon = (Icon: LucideIcon | undefined, fallback: ReactNode) => (Icon ? <Icon aria-hidden /> : fallback)
