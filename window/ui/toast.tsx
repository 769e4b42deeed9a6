/*
 * Shows notifications that are drawn by `ToastCard` and managed by Sonner. A call such as
 * `toast.error(title, options)` chooses an id and gives Sonner a function that renders the card.
 * The buttons of the card run the handlers of the caller and close the toast through the same id.
 * Nothing appears unless a `Toaster` is mounted, which also supplies the infinite default
 * duration.
 */
import { CircleAlert, CircleCheck, LoaderCircle, type LucideIcon, TriangleAlert, X } from 'lucide-react'
import { useTheme } from 'next-themes'
import { type CSSProperties, isValidElement, type MouseEvent, type ReactNode } from 'react'
import { Toaster as SonnerToaster, toast as sonnerToast, type ToasterProps } from 'sonner'
import { Button } from './button.tsx'
import { cn } from './cn.ts'

type ToastKind = 'normal' | 'info' | 'success' | 'warning' | 'error' | 'loading'
/**
 * A function is called whenever the card renders.
 */
type ToastText = ReactNode | (() => ReactNode)

interface ToastAction {
  label: ReactNode
  onClick: (event: MouseEvent<HTMLButtonElement>) => void
}

interface ToastOptions {
  /**
   * With the id of a toast that is still shown, the new toast replaces it.
   */
  id?: string | number
  description?: ToastText
  /** Replaces the usual icon. Null shows no icon, but keeps its space. */
  icon?: ReactNode
  /**
   * False removes both dismiss buttons and makes a `cancel` button without effect. Loading toasts
   * behave like this whatever the value is.
   */
  dismissible?: boolean
  closeButton?: boolean
  /**
   * An object with `onClick` becomes a button that closes the toast. Any other node is shown as it
   * is, and has to close the toast itself.
   */
  action?: ToastAction | ReactNode
  cancel?: ToastAction | ReactNode
  /**
   * Called after the user dismisses or cancels the toast with a button of the card. It isn't
   * called when the time runs out or when the action closes the toast.
   */
  onDismiss?: (toast: ToastOptions & { id: string | number; title: ToastText; type: ToastKind }) => void
  /** Milliseconds until the toast disappears. Without a duration, it stays until the user dismisses it. */
  duration?: number
}

const kindStyles: Record<ToastKind, { Icon: LucideIcon; badge: string }> = {
  normal: { Icon: CircleAlert, badge: 'bg-hover text-ink-soft' },
  info: { Icon: CircleAlert, badge: 'bg-hover text-ink-soft' },
  success: { Icon: CircleCheck, badge: 'bg-success-wash text-success' },
  warning: { Icon: TriangleAlert, badge: 'bg-warning-wash text-warning' },
  error: { Icon: CircleAlert, badge: 'bg-danger-wash text-danger' },
  loading: { Icon: LoaderCircle, badge: 'bg-hover text-ink-soft' },
}

interface ToastCardProps {
  id: string | number
  kind: ToastKind
  title: ToastText
  options?: ToastOptions
}

export function ToastCard({ id, kind, title, options = {} }: ToastCardProps) {
  const { Icon, badge } = kindStyles[kind]
  const { icon, description, action, cancel } = options
  const dismissible = kind !== 'loading' && options.dismissible !== false

  const closeToast = () => sonnerToast.dismiss(id)
  // `id` comes after the spread options, so the callback gets the real id even if the caller
  // passed none.
  const dismiss = () => {
    closeToast()
    options.onDismiss?.({ ...options, id, title, type: kind })
  }

  return (
    <div
      data-slot="toast"
      data-kind={kind}
      role={kind === 'error' ? 'alert' : 'status'}
      className="flex w-(--width) gap-3 rounded-card bg-raised p-3.5 font-ui text-ui text-ink shadow-float"
    >
      <span className={cn('grid size-7 shrink-0 place-items-center rounded-full', icon !== null && badge)}>
        {icon === undefined ? <Icon className={cn('size-[15px]', kind === 'loading' && 'animate-spin')} /> : icon}
      </span>
      <div className="min-w-0 flex-1 pt-1">
        <p className="font-medium">{renderText(title)}</p>
        {description && <div className="mt-0.5 text-label text-ink-soft">{renderText(description)}</div>}
        {(action || cancel || dismissible) && (
          <div className="-ml-2.5 mt-2 flex flex-wrap gap-1.5 empty:hidden">
            {isToastAction(action) ? (
              <Button
                size="sm"
                variant={kind === 'error' ? 'destructive' : 'secondary'}
                onClick={(event) => {
                  // The handler runs first, so it can keep the toast open with `preventDefault`.
                  // It must do so before it returns: after an `await`, the check below has already
                  // happened.
                  action.onClick(event)
                  if (!event.defaultPrevented) closeToast()
                }}
                className="ml-2.5"
              >
                {action.label}
              </Button>
            ) : (
              action
            )}
            {isToastAction(cancel) ? (
              <Button
                size="sm"
                variant="ghost"
                onClick={(event) => {
                  if (!dismissible) return
                  cancel.onClick(event)
                  // Unlike the action, this also reports to `onDismiss`, after the cancel handler
                  // has run.
                  if (!event.defaultPrevented) dismiss()
                }}
              >
                {cancel.label}
              </Button>
            ) : (
              cancel
            )}
            {!cancel && dismissible && (
              <Button size="sm" variant="ghost" onClick={dismiss}>
                Dismiss
              </Button>
            )}
          </div>
        )}
      </div>
      {dismissible && options.closeButton !== false && (
        <Button size="icon-sm" variant="ghost" aria-label="Dismiss notification" onClick={dismiss}>
          <X className="size-3.5" />
        </Button>
      )}
    </div>
  )
}

function renderText(text: ToastText): ReactNode {
  return typeof text === 'function' ? text() : text
}

function isToastAction(control: ToastAction | ReactNode): control is ToastAction {
  // The order matters: `typeof null` is "object", and `in` throws on null and on plain text. React
  // elements are ruled out, so they are rendered unchanged.
  return typeof control === 'object' && control !== null && !isValidElement(control) && 'onClick' in control
}

/**
 * Returns the function that shows toasts of one kind. Sonner only positions and times the toasts. `ToastCard` is what
 * the user sees.
 */
function createToastFunction(kind: ToastKind) {
  return (title: ToastText, options: ToastOptions = {}) => {
    // Chosen before the toast exists, because the card needs the id to close itself.
    const id = options.id ?? crypto.randomUUID()
    return sonnerToast.custom(() => <ToastCard id={id} kind={kind} title={title} options={options} />, {
      id,
      unstyled: true,
      icon: null,
      closeButton: false,
      dismissible: options.dismissible,
      duration: options.duration,
    })
  }
}

/**
 * Later arguments win: Sonner's own functions, such as `dismiss`, are copied first, and then the
 * kinds below replace those that Sonner defines under the same names. The target is a new
 * function, so Sonner's `toast` isn't changed.
 */
export const toast = Object.assign(createToastFunction('normal'), sonnerToast, {
  message: createToastFunction('normal'),
  info: createToastFunction('info'),
  success: createToastFunction('success'),
  warning: createToastFunction('warning'),
  error: createToastFunction('error'),
  loading: createToastFunction('loading'),
})

/** The area where toasts appear: at the top centre, one at a time. */
export function Toaster({ className, ...props }: ToasterProps) {
  // `theme` is undefined without a theme provider, and then the system theme is used.
  const { theme = 'system' } = useTheme()
  // The caller's props come last. A passed `style` therefore replaces the whole object below,
  // including `--width`, which `ToastCard` needs for its width.
  return (
    <SonnerToaster
      theme={theme as ToasterProps['theme']}
      // `--notice-top` is the distance between the toasts and the top of the window. `theme.css` sets it so that toasts
      // cover as little of the page as possible. A toast with `data-standing` may stay for hours, so it appears behind
      // dialogs.
      className={cn(
        'top-(--notice-top)! lg:left-[calc(50%+var(--page-start,0px)/2)]! has-[[data-front=true]_[data-standing]]:z-40!',
        className,
      )}
      position="top-center"
      offset={24}
      mobileOffset={16}
      visibleToasts={1}
      duration={Number.POSITIVE_INFINITY}
      swipeDirections={[]}
      // Replace Sonner's focus ring, which can't be seen in the dark theme.
      toastOptions={{
        className:
          'flex justify-center rounded-card focus-visible:shadow-none! focus-visible:outline-2! focus-visible:outline-focus!',
      }}
      style={
        {
          '--width': 'min(28rem, calc(100vw - 2rem))',
          '--normal-bg': 'var(--color-raised)',
          '--normal-text': 'var(--color-ink)',
          '--normal-border': 'var(--color-line)',
          '--border-radius': 'var(--radius-card)',
        } as CSSProperties
      }
      {...props}
    />
  )
}
