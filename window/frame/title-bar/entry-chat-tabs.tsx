import { Plus, X } from 'lucide-react'
import { type KeyboardEvent, useEffect } from 'react'
import { cn } from '../../ui/cn.ts'
import { Spinner } from '../../ui/spinner.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip.tsx'
import { TitleBarIconButton } from './title-bar-icon-button.tsx'
import type { EntryChatTabsModel } from './title-bar-slots.tsx'
import { noDragStyle } from './window-drag.ts'

/** The tabs of the chats that are open beside a day of the journal. The selected chat is shown below the tabs. */
export function EntryChatTabs({ chats }: { chats: EntryChatTabsModel }) {
  const { panelId, tabs, active, onSelect, onClose, onAdd, canAdd } = chats

  const tabId = (id: string) => `${panelId}-tab-${id}`
  const activeTabId = active && tabId(active)
  useEffect(() => {
    const tab = activeTabId && document.getElementById(activeTabId)?.parentElement
    if (tab) tab.scrollIntoView({ inline: 'nearest', block: 'nearest' })
  }, [activeTabId])

  const handleTabKey = (event: KeyboardEvent, index: number) => {
    const nextTab = tabs[nextTabIndex(event.key, index, tabs.length)]
    if (!nextTab && event.key !== 'Delete') return
    event.preventDefault()
    if (nextTab) {
      onSelect(nextTab.id)
      document.getElementById(tabId(nextTab.id))?.focus()
      return
    }
    const currentTab = tabs[index]
    if (currentTab?.closable) onClose(currentTab.id)
  }

  return (
    <>
      {/* `aria-owns` adds the tabs to this list for screen readers. They can't be inside it, because each tab has a
          close button beside it, and a `tablist` may only contain tabs. */}
      <div
        role="tablist"
        aria-label="Entry chats"
        aria-owns={tabs.map(({ id }) => tabId(id)).join(' ')}
        className="sr-only"
      />
      {/* `scroll-px-12` keeps a part of the neighbouring tabs visible, so that the user can click them. `-ml-1` and
          `pl-1` make space for the focus outline of the first tab. */}
      <div className="-ml-1 flex min-w-0 scroll-px-12 gap-4 overflow-x-auto pl-1 [scrollbar-width:none]">
        {tabs.map(({ id, label, responding, closable }, index) => (
          <div
            key={id}
            style={noDragStyle}
            className={cn(
              'group relative flex h-bar shrink-0 items-center gap-1',
              id === active &&
                'after:absolute after:inset-x-0 after:bottom-1 after:h-0.5 after:rounded-full after:bg-pen',
            )}
          >
            <button
              type="button"
              role="tab"
              id={tabId(id)}
              aria-controls={`${panelId}-content-${id}`}
              aria-selected={id === active}
              tabIndex={id === active ? 0 : -1}
              title={label}
              onClick={() => onSelect(id)}
              onKeyDown={(event) => handleTabKey(event, index)}
              className="-mx-1 flex max-w-38 items-center gap-1.5 rounded-mark px-1 text-label text-ink-faint -outline-offset-2 transition-colors hover:text-ink aria-selected:font-medium aria-selected:text-ink"
            >
              {responding && <Spinner aria-label="Responding" className="size-3.5" />}
              <bdi className="truncate">{label}</bdi>
            </button>
            <Tooltip>
              <TooltipTrigger asChild>
                <button
                  type="button"
                  aria-label={`Close ${label}`}
                  disabled={!closable}
                  onClick={() => onClose(id)}
                  className={cn(
                    'grid size-5 place-items-center rounded-mark text-ink-faint transition-colors hover:bg-hover hover:text-ink disabled:pointer-events-none [&>svg]:size-3.5',
                    id !== active && 'opacity-0 group-focus-within:opacity-100 group-hover:opacity-100',
                  )}
                >
                  <X />
                </button>
              </TooltipTrigger>
              <TooltipContent side="bottom">Close chat</TooltipContent>
            </Tooltip>
          </div>
        ))}
      </div>
      <TitleBarIconButton id={`${panelId}-add`} label="Add chat" tooltip="New chat" disabled={!canAdd} onClick={onAdd}>
        <Plus />
      </TitleBarIconButton>
    </>
  )
}

/** Returns the index of the tab that a key selects, or -1 if the key doesn't select a tab. */
function nextTabIndex(key: string, currentIndex: number, tabCount: number): number {
  const lastIndex = tabCount - 1
  if (key === 'ArrowLeft') return currentIndex === 0 ? lastIndex : currentIndex - 1
  if (key === 'ArrowRight') return currentIndex === lastIndex ? 0 : currentIndex + 1
  if (key === 'Home') return 0
  if (key === 'End') return lastIndex
  return -1
}
