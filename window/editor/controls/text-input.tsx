import type { ComponentProps as KitProps } from '@blocknote/react'
import { Captions, Type } from 'lucide-react'
import { Input } from '../../ui/input.tsx'

type TextInputProps = KitProps['Generic']['Form']['TextInput']

const icons: Record<string, typeof Type> = { title: Type, 'file-name': Type, 'file-caption': Captions }

export function EditorTextInput({
  className: _c,
  variant: _v,
  label,
  name,
  icon,
  rightSection,
  ...props
}: TextInputProps) {
  const hasIcon = Boolean(icon) && name !== 'url'
  const Icon = icons[name]
  return (
    <div className="flex min-w-0 flex-1 items-center gap-2 text-ink-faint">
      {hasIcon && (Icon ? <Icon /> : icon)}
      <Input
        name={name}
        aria-label={label ?? props.placeholder ?? name}
        className="h-8 min-w-0 flex-1 border-transparent bg-transparent px-2 focus:bg-transparent"
        {...props}
      />
      {rightSection}
    </div>
  )
}
