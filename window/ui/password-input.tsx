import { Eye, EyeOff } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { cn } from './cn.ts'
import { Input } from './input.tsx'

interface PasswordInputProps extends Omit<ComponentProps<typeof Input>, 'type'> {
  /** What the field contains, such as "password". The label of the eye button is then "Show password". */
  noun?: string
  /** Whether the Tab key stops at the eye button. */
  tabToToggle?: boolean
}

export function PasswordInput({ noun = 'password', tabToToggle = true, className, ...props }: PasswordInputProps) {
  const [shown, setShown] = useState(false)
  const Icon = shown ? EyeOff : Eye
  return (
    <div data-slot="password-input" className="relative">
      <Input type={shown ? 'text' : 'password'} className={cn('pr-11', className)} {...props} />
      <button
        type="button"
        aria-label={`${shown ? 'Hide' : 'Show'} ${noun}`}
        tabIndex={tabToToggle ? undefined : -1}
        disabled={props.disabled}
        onClick={() => setShown(!shown)}
        className="absolute inset-y-0 right-0 grid w-11 place-items-center rounded-control text-ink-faint -outline-offset-2 transition-colors hover:text-ink disabled:pointer-events-none disabled:opacity-45"
      >
        <Icon />
      </button>
    </div>
  )
}
