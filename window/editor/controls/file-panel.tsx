import type { ComponentProps as KitProps } from '@blocknote/react'
import { PopoverSurface } from '../../ui/popover.tsx'
import { Skeleton } from '../../ui/skeleton.tsx'
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../ui/tabs.tsx'

export function EditorFilePanel({ tabs, openTab, setOpenTab, loading }: KitProps['FilePanel']['Root']) {
  return (
    <PopoverSurface aria-busy={loading} className="w-80 max-w-[calc(100vw-1.25rem)] p-3 font-ui">
      <Tabs value={openTab} onValueChange={setOpenTab} className="gap-3">
        <TabsList>
          {tabs.map(({ name }) => (
            <TabsTrigger key={name} value={name}>
              {name}
            </TabsTrigger>
          ))}
        </TabsList>
        {loading && <Skeleton className="h-0.5 w-full" />}
        {tabs.map(({ name, tabPanel }) => (
          <TabsContent key={name} value={name}>
            <fieldset disabled={loading}>{tabPanel}</fieldset>
          </TabsContent>
        ))}
      </Tabs>
    </PopoverSurface>
  )
}
