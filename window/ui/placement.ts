import type { Popover } from '@base-ui/react/popover'

/** Where a popup stands beside its anchor, and the element it is drawn into (the page's end unless given). */
export interface Placement
  extends Pick<Popover.Positioner.Props, 'side' | 'align' | 'sideOffset' | 'alignOffset' | 'anchor'> {
  container?: Popover.Portal.Props['container']
}
