/** Parts of the sign-in, onboarding and lock screens: headings, fields, buttons and error messages. */

import { CircleAlert } from 'lucide-react'
import { type ComponentProps, cloneElement, type ReactElement, type ReactNode, useEffect, useId, useRef } from 'react'
import { Alert, AlertDescription } from '../ui/alert.tsx'
import { Button, type ButtonProps } from '../ui/button.tsx'
import { cn } from '../ui/cn.ts'
import { FormControl, FormField, FormItem, FormLabel, FormMessage } from '../ui/form.tsx'
import { Label } from '../ui/label.tsx'
import { PasswordInput } from '../ui/password-input.tsx'

/**
 * The heading of a screen. It takes the focus if no field has it, so that a screen reader reads the heading aloud and
 * the Tab key starts there. The focus must not be on a button: a user who still holds Enter from the last screen would
 * press the button before reading the screen.
 */
export function ScreenTitle({ children }: { children: string }) {
  const heading = useRef<HTMLHeadingElement>(null)
  useEffect(() => {
    if (document.activeElement === document.body) heading.current?.focus()
  }, [])
  return (
    <h1 ref={heading} tabIndex={-1} className="font-book text-h1 text-ink outline-none">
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

/** The round icon above the heading of a screen. */
export function ScreenIcon({ children }: { children: ReactNode }) {
  return (
    <div className="mb-5 grid size-12 place-items-center rounded-full bg-hover text-ink-soft [&>svg]:size-5">
      {children}
    </div>
  )
}

/** The large button for the main action of a screen. */
export function SubmitButton({ className, ...props }: ButtonProps) {
  return <Button type="submit" size="xl" className={cn('w-full', className)} {...props} />
}

export const largeFieldClass = 'h-11'

/** An input with a label and an error message. The surrounding `Form` stores its value. */
export function LabeledField({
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
          <FormControl>{cloneElement(children, { className: largeFieldClass, ...field })}</FormControl>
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
      <PasswordInput id={id} required className={cn(largeFieldClass, className)} {...props} />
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
