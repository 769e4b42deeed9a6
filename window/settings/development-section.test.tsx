// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { renderScreen } from '../testing/render-screen.tsx'
import { DevelopmentSection } from './development-section.tsx'

test('asks for confirmation before demo entries replace the entries of the user', async () => {
  const bridge = installFakeBridge({
    'db:entries:loadDemo': () => ({ count: 0, overwrittenCount: 0, entryDates: [], entryIds: [] }),
  })
  const screen = renderScreen(<DevelopmentSection />)
  await screen.press('Seed 100 demo entries')
  await screen.waitForText('What you wrote on those days will be deleted')
  expect(bridge.callsOf('db:entries:loadDemo')).toHaveLength(0)
  await screen.press('Seed demo entries')
  await screen.waitForText('Demo entries seeded as drafts.')
  expect(bridge.callsOf('db:entries:loadDemo')).toHaveLength(1)
})
