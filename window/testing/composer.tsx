/**
 * The composer of a reflection on its own, over the fake bridge, for tests and for trying it by hand. `composer` in the
 * console holds what it told its owner, and shows it in other ways.
 */

import { QueryClientProvider } from '@tanstack/react-query'
import { type ComponentProps, StrictMode, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import type { ReflectModel, ReflectReasoningEffort } from '#shared/models.ts'
import { DEFAULT_REFLECTION_PERSONA_ID } from '#shared/reflection-personas.ts'
import type { SearchResult } from '#shared/search.ts'
import { ChatComposer } from '../chat/composer/chat-composer.tsx'
import { createQueryClient } from '../data/query-client.ts'
import { Dialog, DialogContent, DialogTitle } from '../ui/dialog.tsx'
import { showStoredTheme, WindowTheme } from '../window-theme.tsx'
import { installFakeBridge } from './fake-bridge.ts'
import '../theme.css'

const found: Pick<SearchResult, 'id' | 'kind' | 'name' | 'date' | 'type' | 'excerpt' | 'extra'>[] = [
  { id: 't1', kind: 'thread', name: 'a] b', date: '2026-09-01', type: 'work', excerpt: 'Borrowed each September.' },
  {
    id: 'm1',
    kind: 'moment',
    name: 'Three nights at the lake',
    date: '2026-09-04',
    type: '',
    excerpt: 'Two jumpers, one stove, nobody asking the time.',
  },
  { id: 'e1', kind: 'entry', name: '2026-10-21', date: '2026-10-21', type: 'draft', excerpt: 'The lake again.' },
  {
    id: 'c1',
    kind: 'reflection',
    name: 'Packing for the lake',
    date: '2026-08-30',
    type: '',
    excerpt: null,
    extra: { context_message_id: 'a1' },
  },
]

const fakeBridge = installFakeBridge({
  'search:query': ({ term }) => ({
    results: found
      .filter(({ name, excerpt }) => `${name} ${excerpt}`.toLowerCase().includes(term.toLowerCase()))
      .map((result) => ({ updated_at: '', matched_role: null, matched_at: null, ...result })),
    nextCursor: null,
  }),
  'chat:context:preview': () => ({ content: 'Rowed the lake until the argument was over.', truncated: true }),
})

interface OwnerProps extends ComponentProps<typeof ChatComposer> {
  memory: boolean
  persona: string
}

const composer = {
  value: '',
  persona: '',
  sent: [] as string[],
  /** Replaced to try slow and failing owners. */
  submit: async (_text: string): Promise<boolean> => true,
  set: (_text: string): void => {},
  /** Ends a time in which the message can't be changed. */
  allow: (): void => {},
  show({ inDialog = false, ...props }: Partial<OwnerProps> & { inDialog?: boolean } = {}) {
    const owner = <Owner key={++count} {...props} />
    const page = (
      <StrictMode>
        <QueryClientProvider client={queryClient}>
          <WindowTheme>
            <main className="grid h-screen content-center px-16">
              {!inDialog && owner}
              <Dialog open={inDialog} onOpenChange={() => composer.show()}>
                <DialogContent className="max-w-2xl">
                  <DialogTitle>Chat</DialogTitle>
                  {owner}
                </DialogContent>
              </Dialog>
            </main>
          </WindowTheme>
        </QueryClientProvider>
      </StrictMode>
    )
    flushSync(() => root.render(page)) // whoever asked for it must not meet the one before
  },
}

function Owner({
  memory = true,
  persona = DEFAULT_REFLECTION_PERSONA_ID,
  value: first = '',
  ...props
}: Partial<OwnerProps>) {
  const [value, setValue] = useState(first)
  const [journalMemoryEnabled, setMemory] = useState(memory)
  const [personaId, setPersona] = useState(persona)
  const [model, setModel] = useState<ReflectModel>('deepseek-v4-1-flash')
  const [reasoningEffort, setReasoningEffort] = useState<ReflectReasoningEffort>('xhigh')
  composer.value = value
  const [isReadOnly, setReadOnly] = useState(props.isReadOnly ?? false)
  // At once, or the next key could still meet what was there before.
  composer.set = (text) => flushSync(() => setValue(text))
  composer.allow = () => flushSync(() => setReadOnly(false))
  composer.persona = personaId
  return (
    <ChatComposer
      settings={{
        personaId,
        setPersona: async (id) => setPersona(id),
        journalMemoryEnabled,
        setJournalMemoryEnabled: async (isEnabled) => setMemory(isEnabled),
        model,
        setModel: async (next) => setModel(next),
        reasoningEffort,
        setReasoningEffort,
      }}
      value={value}
      onValueChange={setValue}
      onSubmit={async (text) => {
        composer.sent.push(text)
        return composer.submit(text)
      }}
      isBusy={false}
      autoFocus
      {...props}
      isReadOnly={isReadOnly}
    />
  )
}

const queryClient = createQueryClient()
const root = createRoot(document.getElementById('root') as HTMLElement)
let count = 0

Object.assign(globalThis, { fakeBridge, composer })
showStoredTheme()
composer.show()
