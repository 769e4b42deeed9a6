import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { useBuiltPage } from '#dev/test-page.ts'

// In a real browser: the cursor, the focus and how a key travels are its own business.
const openPage = await useBuiltPage('testing/composer.html')
let page: Page

beforeEach(async () => {
  page = await openPage()
  await message().waitFor()
  return () => page.close()
})

const message = () => page.locator('.bn-editor')
const sources = () => page.getByRole('listbox', { name: 'Journal sources' })
const chip = (name: string) => page.getByRole('button', { name, exact: true })
const read = () => page.evaluate<string>('composer.value.trimEnd()')
const sent = () => page.evaluate<string[]>('composer.sent')

const show = async (props: object) => {
  await page.evaluate((props) => Reflect.get(window, 'composer').show(props), props)
  await message().waitFor()
}
const type = (text: string) => page.keyboard.type(text)
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key)
}
const link = (title: string, id: string) => `[${title}](https://context.orvale.invalid/thread/${id})`

/** Types "@" and the query, and takes what comes first. */
async function mention(query: string) {
  await type(`@${query}`)
  await sources().getByRole('option').first().waitFor()
  await press('Enter')
}

test('what is typed at once goes on in the editor, at its end', async () => {
  const quick = await openPage({
    before: () => {
      // The first letters fall into the plain field.
      new MutationObserver((_changes, observer) => {
        const field = document.querySelector('textarea')
        if (!field) return
        observer.disconnect()
        document.execCommand('insertText', false, 'Why am ')
      }).observe(document, { childList: true, subtree: true })
    },
  })
  await quick.locator('.bn-editor').waitFor()
  await quick.keyboard.type('I tired?')
  expect(await quick.evaluate('composer.value.trimEnd()')).toBe('Why am I tired?')
  await quick.close()
})

test('what is typed at once stands behind a message that was begun before', async () => {
  await page.evaluate(`composer.show({ value: 'Why am I' }); document.execCommand('insertText', false, ' ti')`)
  await message().waitFor()
  await type('red?')
  await expect.poll(read).toBe('Why am I tired?')
})

test('one can write as soon as the owner allows it', async () => {
  await show({ isReadOnly: true, value: 'Why' })
  await page.evaluate('composer.allow()')
  await page.locator('.bn-editor[contenteditable=true]').waitFor()
  await type('?')
  await expect.poll(read).toBe('Why?')
})

describe('a text that is shown again', () => {
  const showAgain = async (text: string) => {
    await page.evaluate((text) => Reflect.get(window, 'composer').set(text), text)
    await message().focus()
    await press('Control+End')
    await type('!')
  }

  test('is written as it was', async () => {
    for (const text of [
      'one\\\ntwo',
      'one\\\n\\- two\\\n2\\. three\\\n\\## four',
      '# Title\n\n1. one\n2. two\n\nthe end',
      '* one\\\n  two\n* three',
      '**bold** *soft* [old](https://example.org/a\\(b\\)) link',
      `${link('a\\] \\<b> & \\_c\\_', 't1')} AT\\&amp;T`,
      'To whom ',
    ]) {
      await showAgain(text)
      await expect.poll(() => page.evaluate('composer.value')).toBe(`${text}!`)
    }
  })

  test('keeps each word, and each sign', async () => {
    for (const text of [
      '<the lake> and x < y <br> <!-- why -->',
      '> said\n> so\n\n---\n\n| a | b |\n| - | - |\n| c | d |',
      '![a picture](https://example.org/a.png) of it',
      '24. Dezember\n31. Dezember',
    ]) {
      await showAgain(text)
      const lines = text.split(/\n+/)
      await expect
        .poll(() =>
          message()
            .innerText()
            .then((shown) => shown.split(/\s*\n\s*/)),
        )
        .toEqual([...lines.slice(0, -1), `${lines.at(-1)}!`])
    }
  })

  test('holds no tasks, but points with the words of their boxes', async () => {
    await showAgain('* [ ] milk\n* [x] bread')
    await expect.poll(read).toBe('* \\[ ] milk\n* \\[x] bread!')
  })

  test('leaves the cursor where it is, when only something comes in front', async () => {
    await type('What of the lake')
    await press('ArrowLeft', 'ArrowLeft', 'ArrowLeft', 'ArrowLeft')
    // The browser moves the cursor by itself, and tells the editor of it a moment later.
    await page.evaluate('new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))')
    await page.evaluate(
      (mention) => {
        const { value, set } = Reflect.get(window, 'composer')
        set(`${mention} ${value}`)
      },
      link('Mar 5, 2025', 'e1'),
    )
    await chip('Thread: Mar 5, 2025').waitFor()
    await type('old ')
    await expect.poll(read).toBe(`${link('Mar 5, 2025', 'e1')} What of the old lake`)
  })
})

describe('keys', () => {
  test('Enter sends from a paragraph, and elsewhere only together with Control', async () => {
    await type('one')
    await press('Shift+Enter')
    await type('two')
    await press('Shift+Enter')
    await type('- three')
    await press('Enter')
    await expect.poll(sent).toEqual(['one\\\ntwo\\\n\\- three'])
    await expect.poll(read).toBe('')

    await type('- three')
    await press('Enter')
    await type('four')
    expect(await sent()).toHaveLength(1)
    await press('Control+Enter')
    await expect.poll(sent).toEqual(['one\\\ntwo\\\n\\- three', '* three\n* four'])
    await type('on I write')
    await expect.poll(read).toBe('on I write')
  })

  test('blanks are no message', async () => {
    await type('   ')
    await press('Shift+Enter', 'Enter')
    expect(await sent()).toEqual([])
    expect(await page.getByRole('button', { name: 'Send message' }).getAttribute('aria-disabled')).toBe('true')
  })

  test('a source is removed as a whole, from either side', async () => {
    await mention('a]')
    await type('?')
    await press('ArrowLeft', 'Backspace')
    await expect.poll(read).toBe('?')
    await press('Home')
    await mention('a]')
    await press('Home', 'Delete')
    await expect.poll(read).toBe('?')
  })
})

describe('"@"', () => {
  test('offers the journal at the beginning of a word, and brings what is chosen as a link', async () => {
    await type('mail@la')
    await page.waitForTimeout(100)
    expect(await sources().count()).toBe(0)

    await press('Control+a', 'Backspace')
    await type('(')
    await mention('a]')
    await type(') why?')
    await press('Enter')
    await expect.poll(sent).toEqual([`(${link('a\\] b', 't1')}) why?`])
  })

  test('is followed by a blank before the next word, and the next source', async () => {
    await mention('a]')
    await mention('a]')
    await type('why?')
    await press('Enter')
    const source = link('a\\] b', 't1')
    await expect.poll(sent).toEqual([`${source} ${source} why?`])
  })

  test('searches only for the last of what is typed meanwhile', async () => {
    await page.evaluate(`{
      const typed = new Promise((resolve) => Object.assign(window, { endTyping: resolve }))
      fakeBridge.answer({ 'search:query': () => typed.then(() => ({ results: [], nextCursor: null })) })
    }`)
    await type('@lake')
    await page.evaluate('endTyping()')
    await sources().getByText('No matching sources.').waitFor()
    const asked = await page.evaluate<{ term: string }[][]>(`fakeBridge.callsOf('search:query')`)
    expect(new Set(asked.map(([search]) => search?.term))).toEqual(new Set(['', 'lake']))
  })

  test('sends nothing while there is nothing to choose, and closes with Escape', async () => {
    await type('at noon @zz')
    await sources().getByText('No matching sources.').waitFor()
    await press('Enter')
    await press('Escape')
    await sources().waitFor({ state: 'detached' })
    expect(await sent()).toEqual([])
    await press('Enter')
    await expect.poll(sent).toEqual(['at noon @zz'])
  })

  test('is only a sign in front of a blank', async () => {
    await type('lunch @')
    await sources().getByRole('option').first().waitFor()
    await type(' la')
    await sources().waitFor({ state: 'detached' })
    await press('Enter')
    await expect.poll(sent).toEqual(['lunch @ la'])
  })

  test('is only a sign while the journal is not read, and then sources are only words', async () => {
    await show({ memory: false, value: `Of ${link('a\\] b', 't1')}` })
    await page.getByText('Journal memory is off. Mentions will be sent as plain text.').waitFor()
    await message().click()
    await press('Control+End')
    await type(' @la')
    await page.waitForTimeout(100)
    expect(await sources().count()).toBe(0)
    await press('Enter')
    await expect.poll(sent).toEqual(['Of a\\] b @la'])
    expect(await page.evaluate(`fakeBridge.callsOf('chat:context:preview')`)).toEqual([])
  })
})

describe('a message that can not be sent stays, with the reason', () => {
  const six = Array.from({ length: 6 }, (_, index) => link(`T${index}`, `t${index}`)).join(' ')
  const missing = `fakeBridge.answer({ 'chat:context:preview': ({ href }) => (/t[01]$/.test(href) ? null : { content: '' }) })`
  const failing = `fakeBridge.answer({ 'chat:context:preview': () => { throw new Error('locked') } })`
  test.each([
    ['too many sources', `${six} ${link('T6', 't6')}`, '', 'Include up to 6 sources in one message.'],
    ['missing sources', six, missing, 'Unavailable sources: T0, T1. Remove or replace them to send.'],
    ['a failed check', six, failing, 'Couldn’t check your sources. Try again.'],
  ])('%s', async (_case, text, before, reason) => {
    await page.evaluate(before)
    await show({ value: text })
    await press('Enter')
    await expect.poll(() => page.getByRole('alert').textContent()).toBe(reason)
    expect([await read(), await sent()]).toEqual([text, []])
    await type('.')
    await expect.poll(() => page.getByRole('alert').count()).toBe(0)
  })

  test('six sources pass, also when one is named twice', async () => {
    await show({ value: `${six} ${link('T0', 't0')}` })
    await press('Enter')
    await expect.poll(sent).toHaveLength(1)
  })

  test('when its owner refuses it, one writes on', async () => {
    await page.evaluate('composer.submit = async () => false')
    await type('Why')
    await press('Enter')
    await expect.poll(sent).toEqual(['Why'])
    await type('?')
    await expect.poll(read).toBe('Why?')
  })
})

describe('no letter is lost', () => {
  test('that is typed while the last message is on its way, also when another field is to take it', async () => {
    await page.evaluate(`composer.submit = () => new Promise((resolve) => (composer.answer = resolve))`)
    await type('Why')
    await press('Enter')
    await type('And then')
    await page.evaluate('composer.answer(true)')
    await expect.poll(read).toBe('And then')

    await press('Enter')
    await type('On a ')
    await show({ isReadOnly: true })
    await type('new ')
    await page.evaluate('composer.allow()')
    await page.locator('.bn-editor[contenteditable=true]').waitFor()
    await type('screen')
    await expect.poll(read).toBe('On a new screen')
  })

  test('that is typed beside the message, unless something else takes it', async () => {
    await type('Why')
    await chip('Chat settings').focus()
    await type(' ')
    await page.getByRole('menuitem', { name: 'Model' }).waitFor()
    await type('m')
    await press('Escape')
    await page.getByRole('menuitem').first().waitFor({ state: 'detached' })
    await type('?')
    await expect.poll(read).toBe('Why?')

    await page.evaluate(`document.querySelector('main').append(document.createElement('input'))`)
    await page.locator('main > input').focus()
    await type('lake')
    expect([await read(), await page.locator('main > input').inputValue()]).toEqual(['Why?', 'lake'])
  })
})

test('what is pasted runs no words together', async () => {
  await type('Why')
  await message().evaluate((field) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', 'did<div>Ana</div>or<table><tr><td>Ben</td><td>go</td></tr></table>')
    clipboardData.setData('text/plain', ' did\nAna\nor\nBen\tgo ')
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await type('now?')
  await expect.poll(read).toBe('Why did\n\nAna\n\nor\n\nBen\n\ngo now?')
})

test('a question that begins with a date keeps it', async () => {
  for (const question of ['24. 12. 2026 Ana', '1. 5. was war?']) {
    await show({})
    await message().click()
    await type(question)
    expect((await message().innerText()).trim()).toBe(question)
  }
})

test('Escape closes what was opened last, and only then the dialog around', async () => {
  await show({ inDialog: true, value: link('old', 't1') })
  const dialog = page.getByRole('dialog', { name: 'Chat' })
  const preview = page.getByText('Rowed the lake until the argument was over.')
  await message().click()
  await press('Control+End')
  await type(' @la')
  await sources().getByRole('option').first().waitFor()
  await press('Escape')
  await sources().waitFor({ state: 'detached' })

  await chip('Thread: old').click()
  await preview.waitFor()
  await press('Escape')
  await preview.waitFor({ state: 'detached' })
  await type('!')
  expect(await read()).toContain('!')
  await press('Escape')
  await dialog.waitFor({ state: 'detached' })
})

describe('the settings', () => {
  const settings = () => page.getByRole('button', { name: 'Chat settings' }).click()
  const persona = () => page.evaluate<string>('composer.persona')
  const answerPersonas = (names: string[]) =>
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

  test('a model that lacks the effort gets the nearest one', async () => {
    await settings()
    await page.getByRole('menuitem', { name: 'Model' }).click()
    await page.getByRole('menuitemradio', { name: 'Kimi K3.1 Pro' }).click()
    await settings()
    await page.getByRole('menuitem', { name: 'Reasoning effort High' }).waitFor()
  })

  test('a persona that is written is chosen, and once it is deleted it is the default one again', async () => {
    await answerPersonas([])
    const manage = async () => {
      await settings()
      await page.getByRole('menuitem', { name: 'Persona' }).click()
      await page.getByRole('menuitem', { name: 'Manage personas' }).click()
    }
    await manage()
    await page.getByRole('button', { name: 'Create persona' }).click()
    await page.getByLabel('Name').fill('  Old friend ')
    await page.getByLabel('Instructions').fill('Speak as one who was there.')
    await page.mouse.click(5, 5) // beside the dialog, by mistake
    await press('Escape', 'Tab', 'Tab', 'Enter')
    await expect.poll(persona).toBe('Old friend')
    expect(await sent()).toEqual([])

    await manage()
    await page.getByRole('button', { name: 'Delete Old friend' }).click()
    await page.getByRole('button', { name: 'Delete persona' }).click()
    await expect.poll(persona).toBe('builtin:default')
  })

  test('a persona that sync has just brought is kept, also when an older list lacks it', async () => {
    await answerPersonas(['Brought'])
    await show({ persona: 'Brought' })
    await settings()
    await page.getByRole('menuitem', { name: 'Persona Brought' }).waitFor()
    expect(await persona()).toBe('Brought')
    await show({ persona: 'Gone' })
    await expect.poll(persona).toBe('builtin:default')
  })
})
