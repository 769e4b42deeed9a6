import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { useBuiltPage } from '#dev/test-page.ts'

// These tests need a real browser, because they are about the cursor, the focus and the order of key events.
const openPage = await useBuiltPage('testing/composer.html')
let page: Page

beforeEach(async () => {
  page = await openPage()
  await messageField().waitFor()
  return () => page.close()
})

const messageField = () => page.locator('.bn-editor')
const mentionMenu = () => page.getByRole('listbox', { name: 'Journal sources' })
const buttonNamed = (name: string) => page.getByRole('button', { name, exact: true })
const readMessage = () => page.evaluate<string>('composer.value.trimEnd()')
const sentMessages = () => page.evaluate<string[]>('composer.sentMessages')

const showComposer = async (props: object) => {
  await page.evaluate((props) => Reflect.get(window, 'composer').show(props), props)
  await messageField().waitFor()
}
const type = (text: string) => page.keyboard.type(text)
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key)
}
const threadLink = (title: string, id: string) => `[${title}](https://context.orvale.invalid/thread/${id})`

/** Types "@" and the query, and chooses the first suggestion. */
async function mentionFirstMatch(query: string) {
  await type(`@${query}`)
  await mentionMenu().getByRole('option').first().waitFor()
  await press('Enter')
}

test('text that is typed before the editor is ready continues in the editor', async () => {
  const newPage = await openPage({
    before: () => {
      // Type the first characters into the `textarea` as soon as it appears.
      new MutationObserver((_changes, observer) => {
        const field = document.querySelector('textarea')
        if (!field) return
        observer.disconnect()
        document.execCommand('insertText', false, 'Why am ')
      }).observe(document, { childList: true, subtree: true })
    },
  })
  await newPage.locator('.bn-editor').waitFor()
  await newPage.keyboard.type('I tired?')
  expect(await newPage.evaluate('composer.value.trimEnd()')).toBe('Why am I tired?')
  await newPage.close()
})

test('text that is typed before the editor is ready is added at the end of a restored message', async () => {
  await page.evaluate(`composer.show({ value: 'Why am I' }); document.execCommand('insertText', false, ' ti')`)
  await messageField().waitFor()
  await type('red?')
  await expect.poll(readMessage).toBe('Why am I tired?')
})

test('the composer has the focus when it stops being read-only', async () => {
  await showComposer({ isReadOnly: true, value: 'Why' })
  await page.evaluate('composer.makeEditable()')
  await page.locator('.bn-editor[contenteditable=true]').waitFor()
  await type('?')
  await expect.poll(readMessage).toBe('Why?')
})

describe('a text that the parent component sets', () => {
  const replaceTextAndType = async (text: string) => {
    await page.evaluate((text) => Reflect.get(window, 'composer').setValue(text), text)
    await messageField().focus()
    await press('Control+End')
    await type('!')
  }

  test('becomes the same Markdown again', async () => {
    for (const text of [
      'one\\\ntwo',
      'one\\\n\\- two\\\n2\\. three\\\n\\## four',
      '# Title\n\n1. one\n2. two\n\nthe end',
      '* one\\\n  two\n* three',
      '**bold** *soft* [old](https://example.org/a\\(b\\)) link',
      `${threadLink('a\\] \\<b> & \\_c\\_', 't1')} AT\\&amp;T`,
      'To whom ',
    ]) {
      await replaceTextAndType(text)
      await expect.poll(() => page.evaluate('composer.value')).toBe(`${text}!`)
    }
  })

  test('shows Markdown that a message cannot contain as plain text', async () => {
    for (const text of [
      '<the lake> and x < y <br> <!-- why -->',
      '> said\n> so\n\n---\n\n| a | b |\n| - | - |\n| c | d |',
      '![a picture](https://example.org/a.png) of it',
      '24. Dezember\n31. Dezember',
    ]) {
      await replaceTextAndType(text)
      const lines = text.split(/\n+/)
      await expect
        .poll(() =>
          messageField()
            .innerText()
            .then((shown) => shown.split(/\s*\n\s*/)),
        )
        .toEqual([...lines.slice(0, -1), `${lines.at(-1)}!`])
    }
  })

  test('turns tasks into list items that begin with the check box as text', async () => {
    await replaceTextAndType('* [ ] milk\n* [x] bread')
    await expect.poll(readMessage).toBe('* \\[ ] milk\n* \\[x] bread!')
  })

  test('does not move the cursor if a mention is added at the start', async () => {
    await type('What of the lake')
    await press('ArrowLeft', 'ArrowLeft', 'ArrowLeft', 'ArrowLeft')
    // Wait until the browser has reported the new position of the cursor to the editor.
    await page.evaluate('new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))')
    await page.evaluate(
      (mention) => {
        const { value, setValue } = Reflect.get(window, 'composer')
        setValue(`${mention} ${value}`)
      },
      threadLink('Mar 5, 2025', 'e1'),
    )
    await buttonNamed('Thread: Mar 5, 2025').waitFor()
    await type('old ')
    await expect.poll(readMessage).toBe(`${threadLink('Mar 5, 2025', 'e1')} What of the old lake`)
  })
})

describe('keys', () => {
  test('Enter sends the message from a paragraph, and only with Control from a list', async () => {
    await type('one')
    await press('Shift+Enter')
    await type('two')
    await press('Shift+Enter')
    await type('- three')
    await press('Enter')
    await expect.poll(sentMessages).toEqual(['one\\\ntwo\\\n\\- three'])
    await expect.poll(readMessage).toBe('')

    await type('- three')
    await press('Enter')
    await type('four')
    expect(await sentMessages()).toHaveLength(1)
    await press('Control+Enter')
    await expect.poll(sentMessages).toEqual(['one\\\ntwo\\\n\\- three', '* three\n* four'])
    await type('on I write')
    await expect.poll(readMessage).toBe('on I write')
  })

  test('a message with only whitespace is not sent', async () => {
    await type('   ')
    await press('Shift+Enter', 'Enter')
    expect(await sentMessages()).toEqual([])
    expect(await page.getByRole('button', { name: 'Send message' }).getAttribute('aria-disabled')).toBe('true')
  })

  test('Backspace and Delete remove a whole mention', async () => {
    await mentionFirstMatch('a]')
    await type('?')
    await press('ArrowLeft', 'Backspace')
    await expect.poll(readMessage).toBe('?')
    await press('Home')
    await mentionFirstMatch('a]')
    await press('Home', 'Delete')
    await expect.poll(readMessage).toBe('?')
  })
})

describe('"@"', () => {
  test('opens the menu only at the start of a word, and inserts the chosen item as a link', async () => {
    await type('mail@la')
    await page.waitForTimeout(100)
    expect(await mentionMenu().count()).toBe(0)

    await press('Control+a', 'Backspace')
    await type('(')
    await mentionFirstMatch('a]')
    await type(') why?')
    await press('Enter')
    await expect.poll(sentMessages).toEqual([`(${threadLink('a\\] b', 't1')}) why?`])
  })

  test('adds a space between a mention and the next word or mention', async () => {
    await mentionFirstMatch('a]')
    await mentionFirstMatch('a]')
    await type('why?')
    await press('Enter')
    const source = threadLink('a\\] b', 't1')
    await expect.poll(sentMessages).toEqual([`${source} ${source} why?`])
  })

  test('skips queries that are outdated when the running search ends', async () => {
    await page.evaluate(`{
      const typed = new Promise((resolve) => Object.assign(window, { endTyping: resolve }))
      fakeBridge.answer({ 'search:query': () => typed.then(() => ({ results: [], nextCursor: null })) })
    }`)
    await type('@lake')
    await page.evaluate('endTyping()')
    await mentionMenu().getByText('No matching sources.').waitFor()
    const searches = await page.evaluate<{ term: string }[][]>(`fakeBridge.callsOf('search:query')`)
    expect(new Set(searches.map(([search]) => search?.term))).toEqual(new Set(['', 'lake']))
  })

  test('does not send the message with Enter while the menu is open, and closes the menu with Escape', async () => {
    await type('at noon @zz')
    await mentionMenu().getByText('No matching sources.').waitFor()
    await press('Enter')
    await press('Escape')
    await mentionMenu().waitFor({ state: 'detached' })
    expect(await sentMessages()).toEqual([])
    await press('Enter')
    await expect.poll(sentMessages).toEqual(['at noon @zz'])
  })

  test('closes the menu if a space follows', async () => {
    await type('lunch @')
    await mentionMenu().getByRole('option').first().waitFor()
    await type(' la')
    await mentionMenu().waitFor({ state: 'detached' })
    await press('Enter')
    await expect.poll(sentMessages).toEqual(['lunch @ la'])
  })

  test('does not open the menu while journal memory is off, and mentions are sent as plain text', async () => {
    await showComposer({ journalMemoryEnabled: false, value: `Of ${threadLink('a\\] b', 't1')}` })
    await page.getByText('Journal memory is off. Mentions will be sent as plain text.').waitFor()
    await messageField().click()
    await press('Control+End')
    await type(' @la')
    await page.waitForTimeout(100)
    expect(await mentionMenu().count()).toBe(0)
    await press('Enter')
    await expect.poll(sentMessages).toEqual(['Of a\\] b @la'])
    expect(await page.evaluate(`fakeBridge.callsOf('chat:context:preview')`)).toEqual([])
  })
})

describe('a message that cannot be sent stays in the composer', () => {
  const sixLinks = Array.from({ length: 6 }, (_, index) => threadLink(`T${index}`, `t${index}`)).join(' ')
  const twoMissingSources = `fakeBridge.answer({ 'chat:context:preview': ({ href }) => (/t[01]$/.test(href) ? null : { content: '' }) })`
  const failingPreviews = `fakeBridge.answer({ 'chat:context:preview': () => { throw new Error('locked') } })`
  test.each([
    ['too many sources', `${sixLinks} ${threadLink('T6', 't6')}`, '', 'Include up to 6 sources in one message.'],
    ['missing sources', sixLinks, twoMissingSources, 'Unavailable sources: T0, T1. Remove or replace them to send.'],
    ['a failed check', sixLinks, failingPreviews, 'Couldn’t check your sources. Try again.'],
  ])('with an error message for %s', async (_case, text, setup, errorMessage) => {
    await page.evaluate(setup)
    await showComposer({ value: text })
    await press('Enter')
    await expect.poll(() => page.getByRole('alert').textContent()).toBe(errorMessage)
    expect([await readMessage(), await sentMessages()]).toEqual([text, []])
    await type('.')
    await expect.poll(() => page.getByRole('alert').count()).toBe(0)
  })

  test('a message with six sources can be sent, even if one is mentioned twice', async () => {
    await showComposer({ value: `${sixLinks} ${threadLink('T0', 't0')}` })
    await press('Enter')
    await expect.poll(sentMessages).toHaveLength(1)
  })

  test('the user can continue to type if the parent component does not send the message', async () => {
    await page.evaluate('composer.onSubmit = async () => false')
    await type('Why')
    await press('Enter')
    await expect.poll(sentMessages).toEqual(['Why'])
    await type('?')
    await expect.poll(readMessage).toBe('Why?')
  })
})

describe('no typed character is lost', () => {
  test('while the previous message is being sent, even if another composer appears', async () => {
    await page.evaluate(`composer.onSubmit = () => new Promise((resolve) => (composer.finishSubmit = resolve))`)
    await type('Why')
    await press('Enter')
    await type('And then')
    await page.evaluate('composer.finishSubmit(true)')
    await expect.poll(readMessage).toBe('And then')

    await press('Enter')
    await type('On a ')
    await showComposer({ isReadOnly: true })
    await type('new ')
    await page.evaluate('composer.makeEditable()')
    await page.locator('.bn-editor[contenteditable=true]').waitFor()
    await type('screen')
    await expect.poll(readMessage).toBe('On a new screen')
  })

  test('while a button has the focus, but text for another field stays there', async () => {
    await type('Why')
    await buttonNamed('Chat settings').focus()
    await type(' ')
    await page.getByRole('menuitem', { name: 'Model' }).waitFor()
    await type('m')
    await press('Escape')
    await page.getByRole('menuitem').first().waitFor({ state: 'detached' })
    await type('?')
    await expect.poll(readMessage).toBe('Why?')

    await page.evaluate(`document.querySelector('main').append(document.createElement('input'))`)
    await page.locator('main > input').focus()
    await type('lake')
    expect([await readMessage(), await page.locator('main > input').inputValue()]).toEqual(['Why?', 'lake'])
  })
})

test('pasting keeps words from different lines apart', async () => {
  await type('Why')
  await messageField().evaluate((field) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', 'did<div>Ana</div>or<table><tr><td>Ben</td><td>go</td></tr></table>')
    clipboardData.setData('text/plain', ' did\nAna\nor\nBen\tgo ')
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await type('now?')
  await expect.poll(readMessage).toBe('Why did\n\nAna\n\nor\n\nBen\n\ngo now?')
})

test('a date at the start of a message does not become a list', async () => {
  for (const question of ['24. 12. 2026 Ana', '1. 5. was war?']) {
    await showComposer({})
    await messageField().click()
    await type(question)
    expect((await messageField().innerText()).trim()).toBe(question)
  }
})

test('Escape closes the menu or preview first, and then the dialog around the composer', async () => {
  await showComposer({ inDialog: true, value: threadLink('old', 't1') })
  const dialog = page.getByRole('dialog', { name: 'Chat' })
  const preview = page.getByText('Rowed the lake until the argument was over.')
  await messageField().click()
  await press('Control+End')
  await type(' @la')
  await mentionMenu().getByRole('option').first().waitFor()
  await press('Escape')
  await mentionMenu().waitFor({ state: 'detached' })

  await buttonNamed('Thread: old').click()
  await preview.waitFor()
  await press('Escape')
  await preview.waitFor({ state: 'detached' })
  await type('!')
  expect(await readMessage()).toContain('!')
  await press('Escape')
  await dialog.waitFor({ state: 'detached' })
})

describe('chat settings', () => {
  const openSettings = () => page.getByRole('button', { name: 'Chat settings' }).click()
  const selectedPersona = () => page.evaluate<string>('composer.personaId')
  const fakePersonas = (names: string[]) =>
    page.evaluate((names) => {
      const rows = names.map((name) => ({ id: name, name, instructions: 'Be kind.', updated_at: '' }))
      Reflect.get(window, 'fakeBridge').answer({
        'db:reflectionPersonas:list': () => rows,
        'db:reflectionPersonas:create': ({ name, instructions }: { name: string; instructions: string }) => {
          const row = { id: name, name, instructions, updated_at: '' }
          rows.push(row)
          return row
        },
        'db:reflectionPersonas:delete': () => void rows.splice(0),
      })
    }, names)

  test('choosing a model changes the reasoning effort if the model does not support it', async () => {
    await openSettings()
    await page.getByRole('menuitem', { name: 'Model' }).click()
    await page.getByRole('menuitemradio', { name: 'Kimi K3.1 Pro' }).click()
    await openSettings()
    await page.getByRole('menuitem', { name: 'Reasoning effort High' }).waitFor()
  })

  test('a new persona is chosen at once, and the default persona replaces it when it is deleted', async () => {
    await fakePersonas([])
    const openPersonaDialog = async () => {
      await openSettings()
      await page.getByRole('menuitem', { name: 'Persona' }).click()
      await page.getByRole('menuitem', { name: 'Manage personas' }).click()
    }
    await openPersonaDialog()
    await page.getByRole('button', { name: 'Create persona' }).click()
    await page.getByLabel('Name').fill('  Old friend ')
    await page.getByLabel('Instructions').fill('Speak as one who was there.')
    await page.mouse.click(5, 5) // a click outside the dialog must not close it
    await press('Escape', 'Tab', 'Tab', 'Enter')
    await expect.poll(selectedPersona).toBe('Old friend')
    expect(await sentMessages()).toEqual([])

    await openPersonaDialog()
    await page.getByRole('button', { name: 'Delete Old friend' }).click()
    await page.getByRole('button', { name: 'Delete persona' }).click()
    await expect.poll(selectedPersona).toBe('builtin:default')
  })

  test('a persona that sync has just pulled stays chosen, even if the cached list does not contain it yet', async () => {
    await fakePersonas(['Brought'])
    await showComposer({ personaId: 'Brought' })
    await openSettings()
    await page.getByRole('menuitem', { name: 'Persona Brought' }).waitFor()
    expect(await selectedPersona()).toBe('Brought')
    await showComposer({ personaId: 'Gone' })
    await expect.poll(selectedPersona).toBe('builtin:default')
  })
})
