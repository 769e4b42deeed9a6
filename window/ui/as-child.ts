import { type CSSProperties, isValidElement, type ReactElement, type ReactNode } from 'react'

/**
 * With `asChild`, a component doesn't render an element of its own. Its only child gets the attributes and behaviour
 * instead.
 */
export interface AsChildProps {
  asChild?: boolean | undefined
  children?: ReactNode
}

/** The properties of a Base UI component, except that `className` and `style` can't be functions. */
export type Styled<Props> = Omit<Props, 'className' | 'style'> & {
  className?: string | undefined
  style?: CSSProperties | undefined
}

export type WithAsChild<Props> = Styled<Props> & AsChildProps

/** Converts `asChild` to the `render` property, which has the same effect in Base UI. */
export function resolveAsChild<Props extends AsChildProps>({ asChild, ...props }: Props): Omit<Props, 'asChild'> {
  if (!asChild || !isValidElement(props.children)) return props
  return { ...props, render: props.children, children: undefined }
}

/**
 * Replaces `asChild` like `resolveAsChild`, for a button that opens something. Also sets `nativeButton`, because Base
 * UI must know whether a `<button>` is rendered.
 */
export function resolveTriggerProps<
  Props extends AsChildProps & { render?: unknown; nativeButton?: boolean | undefined },
>(props: Props) {
  const renderProps = resolveAsChild(props)
  return { ...renderProps, nativeButton: renderProps.nativeButton ?? rendersButton(renderProps.render) }
}

/**
 * Returns whether an element is rendered as a `<button>`. A component doesn't reveal what it renders, so
 * `usualComponent` says what to assume. Inside a trigger, components are usually buttons. Inside a `Button`, they are
 * usually links.
 */
export function rendersButton(element: unknown, usualComponent: 'button' | 'link' = 'button'): boolean {
  if (!isValidElement(element)) return true
  const isHtmlElement = typeof element.type === 'string'
  if (isHtmlElement) return element.type === 'button'
  const { asChild, render, children } = element.props as AsChildProps & { render?: ReactElement }
  if (asChild) return rendersButton(children, 'link')
  return render ? rendersButton(render, 'link') : usualComponent === 'button'
}
