/**
 * Every control in its states, for looking at while working on the kit. Development only: start Vite and open
 * /ui/gallery.html, with #dark for the night theme.
 */
import { Bold, Pin, Trash2 } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { useForm } from 'react-hook-form'
import '../theme.css'
import {
  AlertDialog,
  AlertDialogClose,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogTitle,
  AlertDialogTrigger,
} from './alert-dialog.tsx'
import { Button, type ButtonSize, type ButtonVariant } from './button.tsx'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from './dialog.tsx'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuSwitchItem,
  DropdownMenuTrigger,
} from './dropdown-menu.tsx'
import { Form, FormControl, FormField, FormItem, FormLabel, FormMessage } from './form.tsx'
import { Input } from './input.tsx'
import { Kbd } from './kbd.tsx'
import { PasswordInput } from './password-input.tsx'
import { Popover, PopoverContent, PopoverTrigger } from './popover.tsx'
import { Spinner } from './spinner.tsx'
import { Toaster, toast } from './toast.tsx'
import { Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from './tooltip.tsx'

const variants: ButtonVariant[] = ['default', 'outline', 'secondary', 'ghost', 'destructive', 'link']
const sizes: ButtonSize[] = ['xs', 'sm', 'default', 'lg', 'xl']

function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2 className="mb-4 border-b border-line pb-2 text-label font-medium text-ink-faint">{title}</h2>
      <div className="flex flex-wrap items-start gap-3">{children}</div>
    </section>
  )
}

function Buttons() {
  return (
    <Group title="Buttons">
      {variants.map((variant) => (
        <Button key={variant} variant={variant}>
          {variant}
        </Button>
      ))}
      <Button disabled>Saving…</Button>
      <Button variant="outline" disabled>
        Cancel
      </Button>
      {sizes.map((size) => (
        <Button key={size} size={size} variant="secondary">
          {size}
        </Button>
      ))}
      <Button size="icon" variant="ghost" aria-label="Bold">
        <Bold />
      </Button>
      <Button asChild variant="outline">
        <a href="#light">Light theme</a>
      </Button>
      <Spinner />
    </Group>
  )
}

function Fields() {
  const form = useForm({ defaultValues: { email: '', password: 'short' } })
  return (
    <Group title="Fields">
      <Form {...form}>
        <form
          className="grid w-full max-w-form gap-4"
          onSubmit={(event) => void form.handleSubmit(() => toast.success('Saved'))(event)}
        >
          <FormField
            control={form.control}
            name="email"
            rules={{ required: 'Please enter a valid email address' }}
            render={({ field }) => (
              <FormItem>
                <FormLabel>Email</FormLabel>
                <FormControl>
                  <Input placeholder="Enter your email" {...field} />
                </FormControl>
                <FormMessage />
              </FormItem>
            )}
          />
          <FormField
            control={form.control}
            name="password"
            rules={{ minLength: { value: 8, message: 'Password must be at least 8 characters' } }}
            render={({ field }) => (
              <FormItem>
                <FormLabel>Password</FormLabel>
                <FormControl>
                  <PasswordInput className="h-11" {...field} />
                </FormControl>
                <FormMessage />
              </FormItem>
            )}
          />
          <Button type="submit">Submit</Button>
        </form>
      </Form>
    </Group>
  )
}

function Popups() {
  const [memory, setMemory] = useState(true)
  const [theme, setTheme] = useState('system')
  return (
    <Group title="Menus, dialogs, hints">
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="outline">Menu</Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent className="w-60">
          <DropdownMenuSwitchItem checked={memory} onCheckedChange={setMemory}>
            Use memory
          </DropdownMenuSwitchItem>
          <DropdownMenuSeparator />
          <DropdownMenuSub>
            <DropdownMenuSubTrigger selectedValue="Default">Persona</DropdownMenuSubTrigger>
            <DropdownMenuSubContent>
              <DropdownMenuItem>Default</DropdownMenuItem>
              <DropdownMenuItem>Calm</DropdownMenuItem>
            </DropdownMenuSubContent>
          </DropdownMenuSub>
          <DropdownMenuGroup>
            <DropdownMenuLabel>Theme</DropdownMenuLabel>
            <DropdownMenuRadioGroup value={theme} onValueChange={setTheme}>
              <DropdownMenuRadioItem value="light">Light</DropdownMenuRadioItem>
              <DropdownMenuRadioItem value="system">System</DropdownMenuRadioItem>
            </DropdownMenuRadioGroup>
          </DropdownMenuGroup>
          <DropdownMenuCheckboxItem defaultChecked>Spell checker</DropdownMenuCheckboxItem>
          <DropdownMenuItem disabled>
            <Pin /> Pin
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem variant="destructive">
            <Trash2 /> Delete chat
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>

      <Dialog>
        <DialogTrigger asChild>
          <Button variant="outline">Dialog</Button>
        </DialogTrigger>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Sign in again</DialogTitle>
            <DialogDescription>Your session expired. Sign in to resume sync and AI analysis.</DialogDescription>
          </DialogHeader>
          <PasswordInput placeholder="Enter your password" tabToToggle={false} />
          <DialogFooter>
            <DialogClose asChild>
              <Button variant="ghost">Cancel</Button>
            </DialogClose>
            <Button>Sign in</Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>

      <AlertDialog>
        <AlertDialogTrigger asChild>
          <Button variant="outline">Question</Button>
        </AlertDialogTrigger>
        <AlertDialogContent>
          <AlertDialogTitle>Finish entry?</AlertDialogTitle>
          <AlertDialogDescription>
            You won’t be able to edit this entry anymore. Orvale will analyze it to generate insights.
          </AlertDialogDescription>
          <AlertDialogFooter>
            <AlertDialogClose asChild>
              <Button variant="ghost">Cancel</Button>
            </AlertDialogClose>
            <Button>Finish entry</Button>
          </AlertDialogFooter>
        </AlertDialogContent>
      </AlertDialog>

      <Popover>
        <PopoverTrigger asChild>
          <Button variant="outline">Popover</Button>
        </PopoverTrigger>
        <PopoverContent>Three things changed on this day.</PopoverContent>
      </Popover>

      <Tooltip>
        <TooltipTrigger asChild>
          <Button variant="outline">Tooltip</Button>
        </TooltipTrigger>
        <TooltipContent>
          Toggle sidebar <Kbd>⌘S</Kbd>
        </TooltipContent>
      </Tooltip>

      <Button
        variant="outline"
        onClick={() =>
          toast.error('Couldn’t save your entry. Please try closing again.', {
            description: 'Your words are still here.',
            action: { label: 'Try again', onClick: () => toast.loading('Saving…', { duration: 2000 }) },
          })
        }
      >
        Toast
      </Button>
    </Group>
  )
}

function Gallery() {
  return (
    <TooltipProvider>
      <main className="mx-auto grid max-w-wide gap-12 p-12">
        <Buttons />
        <Fields />
        <Popups />
      </main>
      <Toaster />
    </TooltipProvider>
  )
}

const followAddress = () => document.documentElement.classList.toggle('dark', location.hash === '#dark')
followAddress()
addEventListener('hashchange', followAddress)

const root = document.getElementById('root')
if (root) createRoot(root).render(<Gallery />)
