import { type CSSProperties, isValidElement, type ReactElement, type ReactNode } from 'react'

/**
 * A component can lend its attributes and behaviour to another element: to its only child with `asChild`, or to the
 * element given as `render`.
 */
export interface Composable {
  asChild?: boolean | undefined
  children?: ReactNode
}

/** The headless kit's properties, with a plain class list and style. */
export type Styled<Props> = Omit<Props, 'className' | 'style'> & {
  className?: string | undefined
  style?: CSSProperties | undefined
}

/** The same for a component that takes `asChild`. */
export type Composed<Props> = Styled<Props> & Composable

/** Turns `asChild` into the `render` element that the headless kit knows. */
export function composed<Props extends Composable>({ asChild, ...props }: Props): Omit<Props, 'asChild'> {
  return asChild && isValidElement(props.children) ? { ...props, render: props.children, children: undefined } : props
}

/** The same for buttons that open something: the headless kit wants to know whether a real button is drawn. */
export function composedTrigger<Props extends Composable & { render?: unknown; nativeButton?: boolean | undefined }>(
  props: Props,
) {
  const own = composed(props)
  return { ...own, nativeButton: own.nativeButton ?? drawsButton(own.render) }
}

/**
 * Whether an element ends up as a `<button>`. What a component draws can't be seen from outside: a trigger's component
 * is mostly a button, a button's component mostly a link.
 */
export function drawsButton(element: unknown, component = true): boolean {
  if (!isValidElement(element)) return true
  if (typeof element.type === 'string') return element.type === 'button'
  const { asChild, render, children } = element.props as Composable & { render?: ReactElement }
  if (asChild) return drawsButton(children, false)
  return render ? drawsButton(render, false) : component
}
