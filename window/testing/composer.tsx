/**
 * Shows only the message field of a reflection. A fake bridge replaces the main process. Tests open this page in a real
 * browser, and you can open it to try the field by hand. In the browser's console, `composer.show({ … })` renders the
 * field with other properties, and `composer.value` and `composer.sentMessages` contain what was written and sent.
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
import { applyStoredTheme, WindowTheme } from '../window-theme.tsx'
import { installFakeBridge } from './fake-bridge.ts'
import '../theme.css'

const searchResults: Pick<SearchResult, 'id' | 'kind' | 'name' | 'date' | 'type' | 'excerpt' | 'extra'>[] = [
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
    results: searchResults
      .filter(({ name, excerpt }) => `${name} ${excerpt}`.toLowerCase().includes(term.toLowerCase()))
      .map((result) => ({ updated_at: '', matched_role: null, matched_at: null, ...result })),
    nextCursor: null,
  }),
  'chat:context:preview': () => ({ content: 'Rowed the lake until the argument was over.', truncated: true }),
})

interface ComposerWithStateProps extends ComponentProps<typeof ChatComposer> {
  journalMemoryEnabled: boolean
  personaId: string
}

const composer = {
  value: '',
  personaId: '',
  sentMessages: [] as string[],
  /** Called when a message is sent. Replace it to test slow or failing requests. */
  onSubmit: async (_text: string): Promise<boolean> => true,
  setValue: (_text: string): void => {},
  /** Makes the field editable after it was rendered with `isReadOnly`. */
  makeEditable: (): void => {},
  show({ inDialog = false, ...props }: Partial<ComposerWithStateProps> & { inDialog?: boolean } = {}) {
    const composerElement = <ComposerWithState key={++renderCount} {...props} />
    const page = (
      <StrictMode>
        <QueryClientProvider client={queryClient}>
          <WindowTheme>
            <main className="grid h-screen content-center px-16">
              {!inDialog && composerElement}
              <Dialog open={inDialog} onOpenChange={() => composer.show()}>
                <DialogContent className="max-w-2xl">
                  <DialogTitle>Chat</DialogTitle>
                  {composerElement}
                </DialogContent>
              </Dialog>
            </main>
          </WindowTheme>
        </QueryClientProvider>
      </StrictMode>
    )
    flushSync(() => root.render(page)) // render now, because the caller must not find the previous field
  },
}

function ComposerWithState({
  value: initialValue = '',
  isReadOnly: initialIsReadOnly = false,
  personaId: initialPersonaId = DEFAULT_REFLECTION_PERSONA_ID,
  journalMemoryEnabled: initialMemoryEnabled = true,
  ...props
}: Partial<ComposerWithStateProps>) {
  const [value, setValue] = useState(initialValue)
  const [isReadOnly, setReadOnly] = useState(initialIsReadOnly)
  const [personaId, setPersonaId] = useState(initialPersonaId)
  const [journalMemoryEnabled, setJournalMemoryEnabled] = useState(initialMemoryEnabled)
  const [model, setModel] = useState<ReflectModel>('deepseek-v4-1-flash')
  const [reasoningEffort, setReasoningEffort] = useState<ReflectReasoningEffort>('xhigh')

  composer.value = value
  composer.personaId = personaId
  // Render at once. Otherwise, the next keystroke could still go into the old text.
  composer.setValue = (text) => flushSync(() => setValue(text))
  composer.makeEditable = () => flushSync(() => setReadOnly(false))

  return (
    <ChatComposer
      settings={{
        personaId,
        setPersona: async (id) => setPersonaId(id),
        journalMemoryEnabled,
        setJournalMemoryEnabled: async (isEnabled) => setJournalMemoryEnabled(isEnabled),
        model,
        setModel: async (next) => setModel(next),
        reasoningEffort,
        setReasoningEffort,
      }}
      value={value}
      onValueChange={setValue}
      onSubmit={async (text) => {
        composer.sentMessages.push(text)
        return composer.onSubmit(text)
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
let renderCount = 0

Object.assign(globalThis, { fakeBridge, composer })
applyStoredTheme()
composer.show()
