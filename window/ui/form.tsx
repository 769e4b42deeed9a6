/*
 * Connects react-hook-form with accessible markup. FormField puts the field's name in one context
 * and FormItem puts a generated id in another; the label, control, description and message read
 * both through useFormField. They must therefore be rendered inside a FormItem that is itself
 * inside a FormField.
 */
import { type ComponentProps, cloneElement, createContext, type ReactElement, useContext, useId } from 'react'
import {
  Controller,
  type ControllerProps,
  type FieldPath,
  type FieldValues,
  FormProvider,
  useFormContext,
  useFormState,
} from 'react-hook-form'
import { cn } from './cn.ts'
import { Label } from './label.tsx'

/** Passes the form's state, which `useForm` returns, to the fields inside. */
export const Form = FormProvider

const FieldNameContext = createContext<string | null>(null)
const ItemIdContext = createContext('')

/** Connects the input inside this component with one value of the form. */
export function FormField<Values extends FieldValues, Name extends FieldPath<Values>, Result = Values>(
  props: ControllerProps<Values, Name, Result>,
) {
  return (
    <FieldNameContext value={props.name}>
      <Controller {...props} />
    </FieldNameContext>
  )
}

/** Returns the field's error, and the ids that connect the input with its description and error message. */
function useFormField() {
  const name = useContext(FieldNameContext)
  const id = useContext(ItemIdContext)
  const { getFieldState } = useFormContext()
  // Subscribes to this field's state, so that the part renders again when its error changes.
  // getFieldState then reads the error from that state.
  const formState = useFormState({ name: name ?? undefined })
  if (name === null) throw new Error('Form parts must be used within a FormField')
  return {
    error: getFieldState(name, formState).error,
    controlId: `${id}-control`,
    descriptionId: `${id}-description`,
    messageId: `${id}-message`,
  }
}

export function FormItem({ className, ...props }: ComponentProps<'div'>) {
  // One id per item, from which the parts derive theirs: an id of r1 gives r1-control,
  // r1-description and r1-message.
  return (
    <ItemIdContext value={useId()}>
      <div data-slot="form-item" className={cn('grid content-start gap-1.5', className)} {...props} />
    </ItemIdContext>
  )
}

export function FormLabel(props: ComponentProps<typeof Label>) {
  return <Label data-slot="form-label" htmlFor={useFormField().controlId} {...props} />
}

export function FormControl({ children }: { children: ReactElement<ComponentProps<'input'>> }) {
  const { error, controlId, descriptionId, messageId } = useFormField()
  // Replaces these three props on the child, so an id set on the input itself is lost. The
  // message's id is listed just while there is an error.
  return cloneElement(children, {
    id: controlId,
    'aria-invalid': error !== undefined,
    'aria-describedby': error ? `${descriptionId} ${messageId}` : descriptionId,
  })
}

export function FormDescription({ className, ...props }: ComponentProps<'p'>) {
  return (
    <p
      data-slot="form-description"
      id={useFormField().descriptionId}
      className={cn('text-label text-ink-soft', className)}
      {...props}
    />
  )
}

export function FormMessage({ className, children, ...props }: ComponentProps<'p'>) {
  const { error, messageId } = useFormField()
  // An error takes the place of the children, which can hold a hint until then. Without text,
  // nothing is rendered.
  const message = error ? error.message : children
  if (!message) return null
  return (
    <p data-slot="form-message" id={messageId} className={cn('text-label text-danger', className)} {...props}>
      {message}
    </p>
  )
}
