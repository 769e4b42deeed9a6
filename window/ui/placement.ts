import type { Popover } from '@base-ui/react/popover'

/**
 * The position of a popup beside its anchor. The popup is added to the end of the page, or to `container` if it is
 * given.
 */
export interface Placement
  extends Pick<Popover.Positioner.Props, 'side' | 'align' | 'sideOffset' | 'alignOffset' | 'anchor'> {
  container?: Popover.Portal.Props['container']
}
