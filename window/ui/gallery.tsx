/**
 * Shows all components of this folder in their different states. Development only: run `npx vite` and open
 * /ui/gallery.html, or /ui/gallery.html#dark for the dark theme.
 */

import { Bold, CircleAlert, Pin, Trash2, TriangleAlert } from 'lucide-react'
import { type ReactNode, useRef, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { useForm } from 'react-hook-form'
import { Grainient } from './grainient/grainient.tsx'
import '../theme.css'
import { Alert, AlertDescription } from './alert.tsx'
import {
  AlertDialog,
  AlertDialogClose,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogTitle,
  AlertDialogTrigger,
} from './alert-dialog.tsx'
import { AppLogo } from './app-logo.tsx'
import { Avatar, AvatarFallback } from './avatar.tsx'
import { Badge } from './badge.tsx'
import { Breadcrumb, BreadcrumbItem, BreadcrumbLink, BreadcrumbList, BreadcrumbSeparator } from './breadcrumb.tsx'
import { Button, type ButtonSize, type ButtonVariant } from './button.tsx'
import { Calendar } from './calendar.tsx'
import { Card, CardContent, CardDescription, CardHeader, CardTitle } from './card.tsx'
import { Carousel, CarouselContent, CarouselItem, useCarousel } from './carousel.tsx'
import { Checkbox } from './checkbox.tsx'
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
import { NotFoundState } from './empty.tsx'
import { Form, FormControl, FormField, FormItem, FormLabel, FormMessage } from './form.tsx'
import { HoverCard, HoverCardContent, HoverCardTrigger } from './hover-card.tsx'
import { Input } from './input.tsx'
import { Item, ItemActions, ItemContent, ItemDescription, ItemGroup, ItemTitle } from './item.tsx'
import { Kbd } from './kbd.tsx'
import { Label } from './label.tsx'
import {
  MultiSelect,
  MultiSelectContent,
  MultiSelectGroup,
  MultiSelectItem,
  MultiSelectTrigger,
  MultiSelectValue,
} from './multi-select.tsx'
import { PasswordInput } from './password-input.tsx'
import { Popover, PopoverAnchor, PopoverContent, PopoverTrigger } from './popover.tsx'
import { ScrollArea } from './scroll-area.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from './select.tsx'
import { Sheet, SheetContent, SheetDescription, SheetHeader, SheetTitle } from './sheet.tsx'
import { Skeleton } from './skeleton.tsx'
import { Slider } from './slider.tsx'
import { Spinner } from './spinner.tsx'
import { Tabs, TabsContent, TabsList, TabsTrigger } from './tabs.tsx'
import { Toaster, toast } from './toast.tsx'
import { Toggle } from './toggle.tsx'
import { Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from './tooltip.tsx'

/**
 * The type rejects an unknown name but doesn't notice a missing one, so a new button variant has
 * to be added here by hand to appear in the gallery.
 */
const variants: ButtonVariant[] = ['default', 'outline', 'secondary', 'ghost', 'destructive', 'link']
/**
 * The icon size is left out because the loop below prints the size's name as the button's text.
 * Buttons shows that size separately, with an icon and an aria-label.
 */
const sizes: ButtonSize[] = ['xs', 'sm', 'default', 'lg', 'xl']

/**
 * The items wrap onto new rows and align at the top, so a tall component such as a calendar
 * doesn't stretch its neighbours.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2 className="mb-4 border-b border-line pb-2 text-label font-medium text-ink-faint">{title}</h2>
      <div className="flex flex-wrap items-start gap-3">{children}</div>
    </section>
  )
}

/**
 * The size buttons share one variant, so that they differ in nothing but size. The asChild button
 * shows a real link with the look of a button.
 */
function Buttons() {
  return (
    <Section title="Buttons">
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
        <a href="ui/gallery.html#light">Light theme</a>
      </Button>
      <Spinner />
    </Section>
  )
}

function Fields() {
  // Both default values break their rule, so submitting the untouched form shows both messages and
  // no toast: email is empty but required, and "short" has 5 characters where 8 are needed. An
  // emptied password passes, because react-hook-form doesn't apply minLength to an empty value.
  const form = useForm({ defaultValues: { email: '', password: 'short' } })
  // Spreading field gives the input its value, change and blur handlers, name and ref. The ref
  // lets react-hook-form focus the first invalid input after a failed submit. FormControl clones
  // its direct child, so the input has to be the single element inside it. handleSubmit returns a
  // function that is called with the event and gives a promise, which void discards.
  return (
    <Section title="Fields">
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
    </Section>
  )
}

/**
 * A field that handles Escape itself while it contains text. The first Escape clears the text, and the second one
 * closes the dialog.
 */
function ClearableInput() {
  // Kept in state so that the key handler can tell whether there is text left to clear.
  const [text, setText] = useState('')
  return (
    <Input
      placeholder="Escape clears this"
      value={text}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={(event) => {
        // Leaves other keys alone, and also Escape in an empty field. With "abc" in the field, the
        // first Escape passes this check and clears it; the second returns here untouched and is
        // left for the dialog to handle.
        if (event.key !== 'Escape' || !text) return
        // The event still bubbles up to the dialog. The prevented default is the mark by which
        // outer handlers can tell that this Escape was already used.
        event.preventDefault()
        setText('')
      }}
    />
  )
}

/** A popover that opens beside a word and moves with it. */
function PopoverAtWord() {
  // Holds the link's element for PopoverAnchor, which takes the ref object itself. The popover can
  // thus be placed beside an element that isn't its trigger.
  const word = useRef<HTMLElement>(null)
  // The popover has no trigger part here, so the link opens it through this state, and
  // onOpenChange writes back when the popover closes itself.
  const [open, setOpen] = useState(false)
  return (
    <p>
      Ferry at 14:05 from{' '}
      <a
        ref={(element) => {
          // A callback is used because the ref is typed for HTMLElement, which is wider than the
          // link's own element type. The braces keep the callback from returning the element. The
          // function is new on each render, so React calls the old one with null and the new one
          // with the element.
          word.current = element
        }}
        href="ui/gallery.html"
        onClick={(event) => {
          // Without this, the click would follow the link and leave the current view.
          event.preventDefault()
          setOpen(true)
        }}
      >
        pier 3
      </a>
      <Popover open={open} onOpenChange={setOpen}>
        <PopoverAnchor virtualRef={word} />
        <PopoverContent side="top" align="start" sideOffset={10}>
          Edit link
        </PopoverContent>
      </Popover>
    </p>
  )
}

/**
 * Shows the components that open above the page. Most of them manage their own open state; the
 * state kept here belongs to two controls inside the menu.
 */
function Popups() {
  // The switch item draws what it is given, so this value has to change for the switch to move.
  const [memory, setMemory] = useState(true)
  // Decides which radio item is checked, at first System. It doesn't change the theme of the
  // gallery, which follows the URL's hash.
  const [theme, setTheme] = useState('system')
  // The Theme label sits directly in a DropdownMenuGroup, so it names that group, and the radio
  // group inside holds the choice. In the dialog, the fields try out different ways to treat
  // Escape: one clears its text first, and another stops the native event. React's handler runs
  // when that event has already reached the container where React listens, so stopping it there
  // keeps it from listeners further up, such as those on document. The select adds a popup that
  // opens from within a dialog.
  return (
    <Section title="Menus, dialogs, hints">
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
          <ClearableInput />
          <Input placeholder="Stops the Escape event" onKeyDown={(event) => event.nativeEvent.stopPropagation()} />
          <Select items={{ light: 'Light', dark: 'Dark' }} defaultValue="light">
            <SelectTrigger aria-label="Theme in dialog">
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              <SelectItem value="light">Light</SelectItem>
              <SelectItem value="dark">Dark</SelectItem>
            </SelectContent>
          </Select>
          <DialogFooter>
            <DialogClose asChild>
              <Button variant="ghost">Cancel</Button>
            </DialogClose>
            <Button onClick={() => toast.error('Sign in failed')}>Sign in</Button>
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

      <PopoverAtWord />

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
    </Section>
  )
}

/**
 * Shows the controls for picking values. Except for the slider, they keep their own state and just
 * get a default, or none.
 */
function Choices() {
  // The slider is controlled, so it needs this value back after each change. It starts at 25,
  // which getAriaValueText turns into "25 per cent" for screen readers.
  const [limit, setLimit] = useState(25)
  // The items object repeats the labels of the options below it, so both have to change together.
  // The hour list has 40 entries, from 0 to 39, to make it long enough to scroll; its values are
  // strings, so hour 7 has the value "7". The first multi-select starts with "gone", which matches
  // none of its options, to show how a selected value without an option looks. The second one
  // accepts a single value and has no search field.
  return (
    <Section title="Choices">
      <Label className="flex items-center gap-2.5">
        <Checkbox defaultChecked /> Checked
      </Label>
      <Label className="flex items-center gap-2.5">
        <Checkbox /> Not checked
      </Label>
      <Toggle defaultPressed size="icon" aria-label="Bold">
        <Bold />
      </Toggle>
      <Toggle variant="outline">Toggle</Toggle>
      <Slider
        checkpoints={5}
        value={limit}
        onValueChange={setLimit}
        step={25}
        getAriaLabel={() => 'Zoom'}
        getAriaValueText={(text) => `${text} per cent`}
      />
      <Select items={{ light: 'Light', dark: 'Dark', system: 'System' }} defaultValue="system">
        <SelectTrigger className="w-52" aria-label="Theme">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value="light">Light</SelectItem>
          <SelectItem value="dark">Dark</SelectItem>
          <SelectItem value="system">System</SelectItem>
        </SelectContent>
      </Select>
      <Select>
        <SelectTrigger size="sm" className="w-40" aria-label="Hour">
          <SelectValue placeholder="Choose an hour" />
        </SelectTrigger>
        <SelectContent position="item-aligned">
          {Array.from({ length: 40 }, (_, hour) => (
            <SelectItem key={hour} value={String(hour)}>
              {hour} o’clock
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      <MultiSelect defaultValues={['en-US', 'fr', 'gone']}>
        <MultiSelectTrigger className="w-52" aria-label="Languages">
          <MultiSelectValue placeholder="Select languages..." />
        </MultiSelectTrigger>
        <MultiSelectContent search={{ placeholder: 'Search languages...', emptyMessage: 'No languages found' }}>
          <MultiSelectGroup heading="Europe">
            <MultiSelectItem value="en-US">English (US)</MultiSelectItem>
            <MultiSelectItem value="fr">French</MultiSelectItem>
            <MultiSelectItem value="nl">Dutch</MultiSelectItem>
          </MultiSelectGroup>
        </MultiSelectContent>
      </MultiSelect>
      <MultiSelect single>
        <MultiSelectTrigger size="sm" className="w-40" aria-label="One language">
          <MultiSelectValue placeholder="One at most" />
        </MultiSelectTrigger>
        <MultiSelectContent search={false}>
          <MultiSelectItem value="en">English</MultiSelectItem>
          <MultiSelectItem value="fr">French</MultiSelectItem>
        </MultiSelectContent>
      </MultiSelect>
    </Section>
  )
}

/**
 * Uses fixed dates, so that the calendars look the same whenever the gallery is opened.
 */
function Views() {
  // Months count from 0 in a Date, so new Date(2026, 9, 16) is 16 October 2026. The first calendar
  // can't move past October because endMonth is that same month, and its weeks start on Monday.
  // The second one selects 6 to 9 October, which is four days with both ends included. The const
  // assertion keeps the orientations as literal types; as plain strings, they wouldn't fit a prop
  // that accepts just these two words.
  return (
    <Section title="Choosing a day, switching a view">
      <Calendar
        className="rounded-card bg-raised p-3 shadow-float"
        mode="single"
        selected={new Date(2026, 9, 16)}
        defaultMonth={new Date(2026, 9)}
        endMonth={new Date(2026, 9)}
        weekStartsOn={1}
      />
      <Calendar
        mode="range"
        captionLayout="dropdown"
        showWeekNumber
        selected={{ from: new Date(2026, 9, 6), to: new Date(2026, 9, 9) }}
        defaultMonth={new Date(2026, 9)}
      />
      {(['horizontal', 'vertical'] as const).map((orientation) => (
        <Tabs key={orientation} defaultValue="overview" orientation={orientation}>
          <TabsList variant="line">
            <TabsTrigger value="overview">Overview</TabsTrigger>
            <TabsTrigger value="history">History</TabsTrigger>
            <TabsTrigger value="media">Media</TabsTrigger>
          </TabsList>
          <TabsContent value="overview">What the thread is about.</TabsContent>
          <TabsContent value="history">When it came up.</TabsContent>
        </Tabs>
      ))}
      <Tabs defaultValue="all">
        <TabsList>
          <TabsTrigger value="all">All</TabsTrigger>
          <TabsTrigger value="moments">Moments</TabsTrigger>
        </TabsList>
      </Tabs>
      <Carousel aria-label="Pictures" className="h-32 w-64">
        <CarouselContent>
          {['One', 'Two', 'Three'].map((slide) => (
            <CarouselItem key={slide} className="grid place-items-center bg-well">
              {slide}
            </CarouselItem>
          ))}
        </CarouselContent>
        <CarouselButtons />
      </Carousel>
    </Section>
  )
}

/**
 * A separate component because useCarousel has to be called below the Carousel whose state it
 * returns. Views itself renders that Carousel, so it can't call the hook for it.
 */
function CarouselButtons() {
  const { scrollPrev, scrollNext, selectedIndex, scrollSnaps } = useCarousel()
  // selectedIndex counts from 0, so the first of three positions reads "1 / 3".
  return (
    <div className="flex items-center justify-between">
      <Button size="xs" variant="ghost" onClick={scrollPrev}>
        Back
      </Button>
      {selectedIndex + 1} / {scrollSnaps.length}
      <Button size="xs" variant="ghost" onClick={scrollNext}>
        On
      </Button>
    </div>
  )
}

/**
 * Shows the static pieces of a page, along with a hover card and a sheet. The variant and size
 * lists are written out here, so a new badge variant or avatar size has to be added by hand.
 */
function Layout() {
  return (
    <Section title="Rows, notices, empty places">
      <ItemGroup className="w-full">
        <Item>
          <ItemContent>
            <ItemTitle>Theme</ItemTitle>
            <ItemDescription>Main color of the interface</ItemDescription>
          </ItemContent>
          <ItemActions>
            <Button variant="outline">Change</Button>
          </ItemActions>
        </Item>
        <Item>
          <ItemContent>
            <ItemTitle>Update ready</ItemTitle>
            <ItemDescription>Orvale will install it the next time you open the app online.</ItemDescription>
          </ItemContent>
        </Item>
      </ItemGroup>
      <Item variant="outline" size="sm">
        <ItemContent>
          <ItemTitle>Outline, small</ItemTitle>
        </ItemContent>
      </Item>
      <Item variant="muted" size="xs">
        <ItemContent>
          <ItemTitle>Muted, extra small</ItemTitle>
        </ItemContent>
      </Item>
      <Card className="w-64">
        <CardHeader>
          <CardTitle>The last of the plums</CardTitle>
          <CardDescription>about 2 years ago</CardDescription>
        </CardHeader>
        <CardContent>Dad ate them off the tree in his good coat.</CardContent>
      </Card>
      <Alert className="w-full">
        <TriangleAlert />
        <AlertDescription>Security settings are temporarily unavailable. Please retry in a moment.</AlertDescription>
      </Alert>
      <Alert variant="destructive" className="w-full">
        <CircleAlert />
        <AlertDescription>The reply stopped before it was finished.</AlertDescription>
      </Alert>
      {(['default', 'secondary', 'destructive', 'outline', 'muted', 'info'] as const).map((variant) => (
        <Badge key={variant} variant={variant}>
          {variant}
        </Badge>
      ))}
      {(['sm', 'default', 'lg'] as const).map((size) => (
        <Avatar key={size} size={size}>
          <AvatarFallback>M</AvatarFallback>
        </Avatar>
      ))}
      <Breadcrumb>
        <BreadcrumbList>
          <BreadcrumbItem>
            <BreadcrumbLink href="ui/gallery.html#light">Threads</BreadcrumbLink>
          </BreadcrumbItem>
          <BreadcrumbSeparator />
          <BreadcrumbItem>Ana</BreadcrumbItem>
        </BreadcrumbList>
      </Breadcrumb>
      <Skeleton className="w-40" />
      <ScrollArea className="h-20 w-48">
        {Array.from({ length: 12 }, (_, line) => (
          <p key={line}>Line {line + 1}</p>
        ))}
      </ScrollArea>
      <HoverCard>
        <HoverCardTrigger href="ui/gallery.html#light" className="text-link">
          Hover card
        </HoverCardTrigger>
        <HoverCardContent>Ana, in eleven moments since May.</HoverCardContent>
      </HoverCard>
      <Sheet>
        <DialogTrigger asChild>
          <Button variant="outline">Sheet</Button>
        </DialogTrigger>
        <SheetContent>
          <SheetHeader>
            <SheetTitle>Day overview</SheetTitle>
            <SheetDescription>What was found in this day.</SheetDescription>
          </SheetHeader>
        </SheetContent>
      </Sheet>
      <NotFoundState title="Moment not found" description="This moment may have been deleted or doesn't exist." />
    </Section>
  )
}

/**
 * Shared by the gradients below, which spread it first and then add or replace single values.
 */
const blueGradient = { color1: '#c5f3ff', color2: '#62a5ff', color3: '#2949f2', contrast: 1.06, warpFrequency: 2.25 }

function Gradients() {
  // Hiding removes the gradients from the tree instead of covering them, so showing them again
  // mounts new ones. This makes it possible to try out their setup and cleanup.
  const [shown, setShown] = useState(true)
  // The large gradient gets a timeSpeed, and the small ones are marked still. In the small ones,
  // color3 comes after the spread and so replaces the shared value; placed before it, all four
  // would end up with #2949f2. The last entry, "short", isn't a hex color and shows what the
  // component makes of such input. The colors also serve as keys, so they have to stay distinct.
  return (
    <Section title="Gradients">
      <Button variant="outline" onClick={() => setShown(!shown)}>
        {shown ? 'Hide' : 'Show'} gradients
      </Button>
      {shown && (
        <>
          <div className="h-96 w-72 overflow-hidden rounded-sheet bg-[#5d9cff]">
            <Grainient
              {...blueGradient}
              {...{ timeSpeed: 0.065, blendAngle: 32, blendSoftness: 0.18, rotationAmount: 88 }}
            />
          </div>
          {['#2949f2', '#d1495b', '#3d8b6e', 'short'].map((color3) => (
            <div key={color3} className="h-48 w-32 overflow-hidden rounded-card">
              <Grainient still {...blueGradient} color3={color3} />
            </div>
          ))}
        </>
      )}
    </Section>
  )
}

/**
 * One TooltipProvider surrounds the whole page. The single Toaster stands beside the main element
 * and shows the toasts that the form and the popups section send through the toast function.
 */
function Gallery() {
  return (
    <TooltipProvider>
      <main className="mx-auto grid max-w-wide gap-12 p-12">
        <header className="flex items-center gap-3.5">
          <AppLogo />
          <h1 className="font-book text-h1">The kit</h1>
        </header>
        <Buttons />
        <Fields />
        <Popups />
        <Choices />
        <Views />
        <Layout />
        <Gradients />
      </main>
      <Toaster />
    </TooltipProvider>
  )
}

/**
 * The second argument makes toggle set the class instead of flipping it, so repeated calls do no
 * harm. The hash #dark adds the class; #light, another hash or none removes it.
 */
const applyThemeFromUrl = () => document.documentElement.classList.toggle('dark', location.hash === '#dark')
// Runs before the first render, so a page opened with #dark doesn't start out in the light theme.
applyThemeFromUrl()
// Changing just the hash doesn't reload the page, so the theme has to be applied again here.
addEventListener('hashchange', applyThemeFromUrl)

const root = document.getElementById('root')
// Without an element whose id is root, nothing is rendered and no error is thrown.
if (root) createRoot(root).render(<Gallery />)
