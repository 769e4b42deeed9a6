export interface TitleBarOptions {
  hideBreadcrumb?: boolean
  hideNavigation?: boolean
  /** A thin strip laid over the page, which gets the clicks beside its controls. */
  overlay?: boolean
  transparent?: boolean
}

export function TitleBar({ overlay }: TitleBarOptions) {
  return <header className={overlay ? 'pointer-events-none absolute inset-x-0 top-0 h-7' : 'h-bar shrink-0'} />
}
