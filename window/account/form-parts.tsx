/** What the screens before the journal are built from: a heading, large fields, and what went wrong. */

import { CircleAlert } from 'lucide-react'
import { type ComponentProps, cloneElement, type ReactElement, type ReactNode, useEffect, useId, useRef } from 'react'
import { Alert, AlertDescription } from '../ui/alert.tsx'
import { Button, type ButtonProps } from '../ui/button.tsx'
import { cn } from '../ui/cn.ts'
import { FormControl, FormField, FormItem, FormLabel, FormMessage } from '../ui/form.tsx'
import { Label } from '../ui/label.tsx'
import { PasswordInput } from '../ui/password-input.tsx'

/**
 * Takes the focus where no field wants it: a screen reader then tells what has come, and the Tab key begins here. A button
 * must not have it, or an Enter pressed too long would go on before anyone has read a word.
 */
export function ScreenTitle({ children }: { children: string }) {
  const title = useRef<HTMLHeadingElement>(null)
  useEffect(() => {
    if (document.activeElement === document.body) title.current?.focus()
  }, [])
  return (
    <h1 ref={title} tabIndex={-1} className="font-book text-h1 text-ink outline-none">
      {children}
    </h1>
  )
}

export function ScreenHeading({
  title,
  children,
  className,
}: {
  title: string
  children: ReactNode
  className?: string
}) {
  return (
    <div className={className}>
      <ScreenTitle>{title}</ScreenTitle>
      <p className="mt-1.5 text-balance text-lead text-ink-soft">{children}</p>
    </div>
  )
}

/** Stands above the heading of a screen that needs no form. */
export function ScreenIcon({ children }: { children: ReactNode }) {
  return (
    <div className="mb-5 grid size-12 place-items-center rounded-full bg-hover text-ink-soft [&>svg]:size-5">
      {children}
    </div>
  )
}

/** The one thing to do next. */
export function SubmitButton({ className, ...props }: ButtonProps) {
  return <Button type="submit" size="xl" className={cn('w-full', className)} {...props} />
}

export const largeField = 'h-11'

/** A field whose value and message belong to the form around it. */
export function FormEntry({
  name,
  label,
  children,
}: {
  name: string
  label: string
  children: ReactElement<ComponentProps<'input'>>
}) {
  return (
    <FormField
      name={name}
      render={({ field }) => (
        <FormItem>
          <FormLabel>{label}</FormLabel>
          <FormControl>{cloneElement(children, { className: largeField, ...field })}</FormControl>
          <FormMessage />
        </FormItem>
      )}
    />
  )
}

interface PasswordFieldProps extends ComponentProps<typeof PasswordInput> {
  label: string
}

export function PasswordField({ label, className, ...props }: PasswordFieldProps) {
  const id = useId()
  return (
    <div className="grid gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      <PasswordInput id={id} required className={cn(largeField, className)} {...props} />
    </div>
  )
}

export function FormError({ children, className }: { children: ReactNode; className?: string }) {
  if (!children) return null
  return (
    <Alert variant="destructive" className={className}>
      <CircleAlert />
      <AlertDescription>{children}</AlertDescription>
    </Alert>
  )
}
