import { randomUUID } from 'node:crypto'
import { get, type IncomingMessage } from 'node:http'
import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import { PAGE_ORIGIN } from '#shared/page-origin.ts'
import { type Backend, startBackend } from './server.ts'
import { DEFAULT_SWITCHES } from './switches.ts'

// Everything here goes through the client library that the program itself uses.

let backend: Backend
const printed: string[] = []

beforeAll(async () => {
  backend = await startBackend({ port: 0, print: (text) => printed.push(text) })
})
afterAll(() => backend.close())
afterEach(() => {
  Object.assign(backend.switches, DEFAULT_SWITCHES)
})

/** The library asks for a WebSocket class that Node.js 20 lacks. Nothing here opens one. */
class NoWebSocket {}

function newClient(headers: Record<string, string> = {}, { url, publishableKey } = backend): SupabaseClient {
  return createClient(url, publishableKey, {
    auth: {
      flowType: 'pkce',
      persistSession: true,
      autoRefreshToken: false,
      storageKey: randomUUID(),
      storage: memory(),
    },
    global: { headers },
    realtime: { transport: NoWebSocket as never },
  })
}

function memory() {
  const items = new Map<string, string>()
  return {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  }
}

const newAddress = () => `${randomUUID()}@example.com`
const PASSWORD = 'correct horse'

const lastLinkTo = (email: string) => backend.mails.findLast((mail) => mail.to === email)?.link ?? ''

async function newWriter() {
  const email = newAddress()
  const client = newClient()
  await client.auth.signUp({ email, password: PASSWORD })
  await fetch(lastLinkTo(email))
  const { data, error } = await client.auth.signInWithPassword({ email, password: PASSWORD })
  if (error) throw error
  return { client, email, id: data.user.id, session: data.session }
}

/** The answer's data; a refused request fails the test with the backend's own words. */
async function dataOf<Data>(request: PromiseLike<{ data: Data; error: unknown }>): Promise<NonNullable<Data>> {
  const { data, error } = await request
  if (error) throw error
  return data as NonNullable<Data>
}

const entry = (day: string, more: Record<string, unknown> = {}) => ({
  id: randomUUID(),
  entry_date: day,
  content: 'OV2:text',
  ...more,
})

describe('accounts', () => {
  test('an address is confirmed by the mailed link, once, before the first sign-in', async () => {
    const email = newAddress()
    const { auth } = newClient()
    const signUp = await auth.signUp({
      email,
      password: PASSWORD,
      options: { emailRedirectTo: 'https://x.invalid/ok' },
    })
    expect(signUp).toMatchObject({ error: null, data: { session: null, user: { email } } })

    expect((await auth.signInWithPassword({ email, password: PASSWORD })).error?.message).toBe('Email not confirmed')
    const firstLink = lastLinkTo(email)
    expect(printed.join('\n')).toContain(firstLink)
    expect((await auth.resend({ type: 'signup', email })).error).toBeNull()
    expect(lastLinkTo(email)).not.toBe(firstLink)

    expect((await fetch(lastLinkTo(email))).status).toBe(200)
    expect((await fetch(lastLinkTo(email))).status).toBe(410)
    expect((await auth.signInWithPassword({ email, password: 'wrong horse' })).error?.code).toBe('invalid_credentials')
    const signIn = await auth.signInWithPassword({ email: email.toUpperCase(), password: PASSWORD })
    expect(signIn.data.user?.id).toBe(signUp.data.user?.id)
    expect((await auth.getClaims()).data?.claims).toMatchObject({ sub: signUp.data.user?.id, email })
  })

  test('where no address has to be confirmed, whoever makes an account is signed in', async () => {
    const open = await startBackend({ port: 0, confirmsAtOnce: true })
    const { auth } = newClient({}, open)
    const account = { email: newAddress(), password: PASSWORD }
    const { data } = await auth.signUp(account)
    expect((await auth.getUser()).data.user).toMatchObject({ id: data.user?.id, email: account.email })
    expect((await auth.signUp(account)).error?.message).toBe('User already registered')
    await open.close()
  })

  test('a forgotten password is replaced by whoever can follow the mailed link', async () => {
    const { email } = await newWriter()
    const password = 'battery staple'
    const send = (form: Record<string, string>) =>
      fetch(`${backend.url}/auth/v1/new-password`, { method: 'POST', body: new URLSearchParams(form) })
    const sent = backend.mails.length
    expect((await send({ email: newAddress() })).status).toBe(200)
    expect(backend.mails).toHaveLength(sent)

    await send({ email })
    const token = new URL(lastLinkTo(email)).searchParams.get('token') ?? ''
    expect(await (await fetch(lastLinkTo(email))).text()).toContain(token)
    expect((await send({ token, password: 'short' })).status).toBe(422)
    expect((await send({ token, password })).status).toBe(200)
    expect((await send({ token, password: 'somebody else' })).status).toBe(410)
    expect((await newClient().auth.signInWithPassword({ email, password })).error).toBeNull()
  })

  test('signing up with a known address tells nothing and changes nothing', async () => {
    const writer = await newWriter()
    const sent = backend.mails.length
    const stranger = newClient()
    const { data, error } = await stranger.auth.signUp({ email: writer.email, password: 'another password' })
    expect(error).toBeNull()
    expect(data.user?.id).not.toBe(writer.id)
    expect(backend.mails).toHaveLength(sent)
    const { error: refused } = await stranger.auth.signInWithPassword({
      email: writer.email,
      password: 'another password',
    })
    expect(refused?.code).toBe('invalid_credentials')
  })

  test('a refreshed token replaces the old one, which ends the session when it turns up much later', async () => {
    const { client, session } = await newWriter()
    const refreshed = await client.auth.refreshSession()
    expect(refreshed.data.session?.refresh_token).not.toBe(session.refresh_token)
    expect((await client.auth.getUser()).error).toBeNull()

    const copy = newClient()
    const stolen = { refresh_token: session.refresh_token }
    expect((await copy.auth.refreshSession(stolen)).error).toBeNull()
    backend.switches.clockOffsetSeconds = 60
    expect((await copy.auth.refreshSession(stolen)).error?.code).toBe('refresh_token_already_used')
    expect((await client.auth.refreshSession()).error?.code).toBe('refresh_token_not_found')
  })

  test('a Google sign-in comes back to the application with a code that only its own client can exchange', async () => {
    const { auth } = newClient()
    const { data } = await auth.signInWithOAuth({
      provider: 'google',
      options: { redirectTo: 'https://www.example.com/auth/callback?next=/home', skipBrowserRedirect: true },
    })
    const email = newAddress()
    const signInAtGoogle = async () => {
      const form = await (await fetch(data.url ?? '')).text()
      const fields = [...form.matchAll(/name="(\w+)" value="([^"]*)"/g)].map(([, name, value]) => [name, value])
      const body = new URLSearchParams([...fields, ['email', email]] as [string, string][])
      const page = await (await fetch(data.url ?? '', { method: 'POST', body })).text()
      const link = new URL((/href="([^"]+)"/.exec(page)?.[1] ?? '').replaceAll('&#38;', '&'))
      expect(link.href).toMatch(/^orvale:\/\/auth\/callback\?next=/)
      return link.searchParams.get('code') ?? ''
    }

    const thief = newClient()
    await thief.auth.signInWithOAuth({ provider: 'google', options: { skipBrowserRedirect: true } })
    expect((await thief.auth.exchangeCodeForSession(await signInAtGoogle())).error?.code).toBe('bad_code_verifier')
    const code = await signInAtGoogle()
    expect((await auth.exchangeCodeForSession(code)).data.user?.email).toBe(email)
  })

  test.each([
    ['local', ['signed out', 'signed in', 'signed in']],
    ['others', ['signed in', 'signed out', 'signed out']],
    ['global', ['signed out', 'signed out', 'signed out']],
  ] as const)('signing out with the scope "%s"', async (scope, expected) => {
    const { client, email, session } = await newWriter()
    const others = [newClient(), newClient()]
    for (const other of others) await other.auth.signInWithPassword({ email, password: PASSWORD })
    expect((await client.auth.signOut({ scope })).error).toBeNull()
    const states = [
      (await newClient().auth.setSession(session)).error,
      ...(await Promise.all(others.map(async (other) => (await other.auth.refreshSession()).error))),
    ]
    expect(states.map((error) => (error ? 'signed out' : 'signed in'))).toEqual(expected)
  })

  test('a deleted account takes its journal, its keys and its files along', async () => {
    const writer = await newWriter()
    const other = await newWriter()
    const path = `${writer.id}/${randomUUID()}.ovat`
    const day = entry('2024-05-01')
    const moment = { id: randomUUID(), entry_id: day.id, date: '2024-05-01' }
    const rows: [string, Record<string, unknown>][] = [
      ['entries', day],
      ['moments', moment],
      ['quotes', { id: randomUUID(), moment_id: moment.id, content: 'OV2:quote' }],
      ['user_keys', { wrapped_dek: 'OV2:key', salt: 'salt' }],
    ]
    for (const [table, row] of rows) {
      expect((await writer.client.from(table).insert(row)).error).toBeNull()
    }
    await dataOf(writer.client.storage.from('entry-attachments').upload(path, Buffer.from('x'), BYTES))
    await dataOf(other.client.from('entries').insert(entry('2024-05-01')).select())

    const headers = { authorization: `Bearer ${writer.session.access_token}` }
    const contact = { method: 'POST', headers, body: JSON.stringify({ email: writer.email }) }
    expect((await fetch(`${backend.url}/functions/v1/resend-create-contact`, contact)).status).toBe(200)
    const deletion = await fetch(`${backend.url}/functions/v1/delete-account`, { method: 'DELETE', headers })
    expect(deletion.status).toBe(200)

    const left = await backend.sql<{ rows: number }>(
      `select (select count(*) from entries where user_id = $1) + (select count(*) from moments where user_id = $1)
         + (select count(*) from user_keys where user_id = $1) + (select count(*) from storage.objects where name = $2)
         + (select count(*) from auth.users where id = $1) as rows`,
      [writer.id, path],
    )
    expect(left).toEqual([{ rows: 0 }])
    expect(await dataOf(other.client.from('entries').select('id'))).toHaveLength(1)
    expect((await writer.client.auth.getUser()).error).not.toBeNull()
  })
})

const BYTES = { contentType: 'application/octet-stream' }

describe('tables', () => {
  test('rows are written, answered, and changed one at a time', async () => {
    const { client, id: userId } = await newWriter()
    const row = entry('2024-05-01', { word_count: 3 })
    const inserted = await dataOf(client.from('entries').insert(row).select('updated_at').single())
    expect(inserted.updated_at).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,6})?\+00:00$/)

    const changed = await dataOf(
      client.from('entries').update({ content: `it's "new"; --` }).eq('id', row.id).select('*').single(),
    )
    expect(changed).toMatchObject({ ...row, content: `it's "new"; --`, user_id: userId, deleted_at: null })
    expect(changed.updated_at > inserted.updated_at).toBe(true)

    await dataOf(
      client
        .from('entries')
        .upsert([{ ...row, word_count: 4 }, entry('2024-05-02', { word_count: 5 })])
        .select(),
    )
    const counts = await dataOf(client.from('entries').select('word_count').order('entry_date'))
    expect(counts).toEqual([{ word_count: 4 }, { word_count: 5 }])

    const report = { user_id: userId, platform: 'linux', app_version: '1.0.0' }
    await client.from('metadata').upsert(report, { onConflict: 'user_id' })
    const second = await client.from('metadata').upsert({ ...report, app_version: '1.0.1' }, { onConflict: 'user_id' })
    expect(second.error).toBeNull()
    expect(await dataOf(client.from('metadata').select('app_version').maybeSingle())).toEqual({ app_version: '1.0.1' })
  })

  test('an answer of one object fails for no row and for two, and then writes nothing', async () => {
    const { client } = await newWriter()
    await dataOf(
      client
        .from('entries')
        .insert([entry('2024-05-01'), entry('2024-05-02')])
        .select(),
    )
    expect((await client.from('entries').select().eq('id', randomUUID()).single()).error?.code).toBe('PGRST116')
    expect(await client.from('entries').select().eq('id', randomUUID()).maybeSingle()).toMatchObject({
      data: null,
      error: null,
    })
    const both = await client.from('entries').update({ content: 'OV2:gone' }).is('deleted_at', null).select().single()
    expect(both.error?.code).toBe('PGRST116')
    expect(await dataOf(client.from('entries').select('id').eq('content', 'OV2:gone'))).toEqual([])
  })

  test('filters, order and ranges', async () => {
    const { client } = await newWriter()
    const rows = Array.from({ length: 9 }, (_, index) => entry(`2024-05-0${index + 1}`, { word_count: index + 1 }))
    Object.assign(rows[5] ?? {}, { content: 'older text' })
    await dataOf(client.from('entries').insert(rows).select('id'))
    const from = () => client.from('entries').select('word_count')
    const cases = {
      '3 4': from().gt('word_count', 2).lte('word_count', 4),
      '8 9': from().gte('word_count', 8).neq('word_count', 10),
      '9 8': from().order('word_count', { ascending: false }).limit(2),
      '4 5': from().order('word_count').range(3, 4),
      '1 2': from().in('id', [rows[0]?.id, rows[1]?.id]).order('word_count'),
      '5': from().eq('entry_date', '2024-05-05').is('deleted_at', null),
      '': from().not('content', 'is', null).limit(0),
      '6': from().like('content', 'older%'),
      '2 6': from().or('content.not.like."OV2:*",word_count.eq.2').order('word_count'),
      '1 7 8': from().or('word_count.eq.1,and(word_count.gt.6,entry_date.lt."2024-05-09")'),
    }
    for (const [expected, query] of Object.entries(cases)) {
      const found = await dataOf(query)
      expect(found.map((row) => row.word_count).join(' ')).toBe(expected)
    }
  })

  test('each write of a table gets a later time than all before, also when the clock is set back', async () => {
    const { client } = await newWriter()
    const write = async (count: number) => {
      const rows = Array.from({ length: count }, () => ({ id: randomUUID(), name: 'OV2:name' }))
      const written = await dataOf(client.from('threads').insert(rows).select('id,updated_at'))
      expect(written.map(({ id }) => id)).toEqual(rows.map(({ id }) => id))
      return written.map((row) => Date.parse(row.updated_at))
    }
    const times = await write(50)
    backend.switches.clockOffsetSeconds = -3600
    times.push(...(await write(2)))
    expect(times.every((time, index) => index === 0 || time > Number(times[index - 1]))).toBe(true)
  })

  test('a write waits for its turn before it locks a row, or two devices could wait for each other', async () => {
    const { id } = await newWriter()
    // No second connection can wait here. So this looks for the turn of a write that finds no row.
    await backend.sql(`
      create function pg_temp.takes_turn(journal_table text, user_id text) returns boolean language plpgsql as $$ begin
        perform set_config('request.jwt.claims', json_build_object('sub', user_id)::text, true);
        execute format('update %I set deleted_at = null where false', journal_table);
        return exists (select from pg_locks where locktype = 'advisory');
      end $$`)
    for (const table of SYNCED_TABLES) {
      const answer = await backend.sql('select pg_temp.takes_turn($1, $2)', [table, id])
      expect([table, answer]).toEqual([table, [{ takes_turn: true }]])
    }
  })

  test('reading on from the last row seen misses none and repeats none', async () => {
    const { client } = await newWriter()
    const rows = Array.from({ length: 7 }, () => ({ id: randomUUID(), name: 'OV2:name' }))
    await dataOf(client.from('threads').insert(rows).select('id'))
    // One time for several rows, as a single statement of the hosted service may give them.
    await backend.sql(
      `update threads set updated_at = date_trunc('minute', updated_at)
       where set_config('orvale.keep_updated_at', 'on', true) = 'on' and id = any ($1::uuid[])`,
      [`{${rows.map((row) => row.id).join()}}`],
    )
    const seen: string[] = []
    let last: { id: string; updated_at: string } | undefined
    do {
      let page = client.from('threads').select('id,updated_at').order('updated_at').order('id').limit(3)
      if (last)
        page = page.or(`updated_at.gt.${last.updated_at},and(updated_at.eq.${last.updated_at},id.gt.${last.id})`)
      const found = await dataOf(page)
      seen.push(...found.map((row) => row.id))
      last = found.at(-1)
    } while (last)
    expect(seen).toEqual(rows.map((row) => row.id).sort())
  })

  let client: SupabaseClient | undefined
  test.each([
    ['an unknown table', (c: SupabaseClient) => c.from('nothing').select(), 'PGRST205'],
    [
      'an unknown column',
      (c: SupabaseClient) => c.from('entries').insert({ id: randomUUID(), nothing: 1 }),
      'PGRST204',
    ],
    ['an embedded table', (c: SupabaseClient) => c.from('entries').select('id,moments(id)'), 'PGRST100'],
    ['an unknown filter', (c: SupabaseClient) => c.from('entries').select().ilike('content', 'x%'), 'PGRST100'],
    ['a count', (c: SupabaseClient) => c.from('entries').select('id', { count: 'exact' }), 'PGRST122'],
    ['a change of every row', (c: SupabaseClient) => c.from('entries').update({ content: 'x' }), '21000'],
    ['a deletion', (c: SupabaseClient) => c.from('entries').delete().eq('id', randomUUID()), 'PGRST117'],
    [
      'a second entry for a day',
      async (c: SupabaseClient) => {
        await c.from('entries').insert(entry('2024-05-01'))
        return c.from('entries').insert(entry('2024-05-01'))
      },
      '23505',
    ],
    ['an unknown procedure', (c: SupabaseClient) => c.rpc('orvale_sync_format', { extra: 1 }), 'PGRST202'],
    ['the clean-up, for a user', (c: SupabaseClient) => c.rpc('orvale_collect_garbage'), '42501'],
  ])('refuses %s', async (_case, ask, code) => {
    client ??= (await newWriter()).client
    const { error } = (await ask(client)) as { error: { code: string } | null }
    expect(error?.code).toBe(code)
  })

  test('everyone reads the published release notes and no others', async () => {
    await backend.sql(`insert into desktop_releases (version, status, title, summary, body, published_at)
      values ('1.0.0', 'published', 'One', 'First', 'Text', now()), ('1.1.0', 'draft', 'Two', 'Next', 'Text', null)`)
    expect(await dataOf(newClient().from('desktop_releases').select('version'))).toEqual([{ version: '1.0.0' }])
  })
})

describe('two accounts', () => {
  test('neither sees, changes or takes over a row of the other', async () => {
    const [writer, stranger] = await Promise.all([newWriter(), newWriter()])
    const row = entry('2024-05-01')
    await dataOf(writer.client.from('entries').insert(row).select())
    const { client } = stranger
    expect(await dataOf(client.from('entries').select())).toEqual([])
    expect(await dataOf(client.from('entries').update({ content: 'x' }).eq('id', row.id).select())).toEqual([])
    expect((await client.from('entries').upsert({ ...row, content: 'x' })).error?.code).toBe('42501')
    expect((await client.from('entries').insert(entry('2024-05-02', { user_id: writer.id }))).error?.code).toBe('42501')
    const moment = { id: randomUUID(), entry_id: row.id, date: '2024-05-01' }
    expect((await client.from('moments').insert(moment)).error?.code).toBe('23503')
    expect(await dataOf(newClient().from('entries').select())).toEqual([])
  })

  test('the encryption of a field is renewed by its owner alone, and only as it was read', async () => {
    const [writer, stranger] = await Promise.all([newWriter(), newWriter()])
    const row = entry('2024-05-01', { content: 'old' })
    const read = await dataOf(writer.client.from('entries').insert(row).select('updated_at').single())
    const renew = (client: SupabaseClient, changes: Record<string, unknown> = {}) =>
      client.rpc('orvale_migrate_ciphertext', {
        p_table_name: 'entries',
        p_record_id: row.id,
        p_expected_updated_at: read.updated_at,
        p_expected_fields: { content: 'old' },
        p_new_fields: { content: 'OV2:new' },
        ...changes,
      })
    expect((await renew(stranger.client)).data).toBe('missing')
    expect((await renew(writer.client, { p_expected_updated_at: '2024-01-01T00:00:00Z' })).data).toBe('conflict')
    expect((await renew(writer.client, { p_expected_fields: { content: 'other' } })).data).toBe('conflict')
    expect((await renew(writer.client, { p_new_fields: { content: 'plain' } })).error?.code).toBe('22023')
    expect((await renew(writer.client, { p_new_fields: { user_id: 'OV2:x' } })).error?.code).toBe('22023')
    expect((await renew(writer.client, { p_table_name: 'user_keys' })).error?.code).toBe('22023')
    expect((await renew(writer.client)).data).toBe('updated')
    expect(await dataOf(writer.client.from('entries').select('content,updated_at').single())).toEqual({
      content: 'OV2:new',
      updated_at: read.updated_at,
    })
    expect(await dataOf(writer.client.rpc('orvale_sync_format'))).toBe(2)
  })

  test('files lie in their owner’s folder, where nobody else reads, writes or removes', async () => {
    const [writer, stranger] = await Promise.all([newWriter(), newWriter()])
    const own = writer.client.storage.from('entry-attachments')
    const foreign = stranger.client.storage.from('entry-attachments')
    const path = `${writer.id}/${randomUUID()}.ovat`
    const image = Buffer.alloc(5 * 1024 * 1024 + 64, 7)

    expect((await own.upload(path, image, BYTES)).error).toBeNull()
    expect((await own.upload(path, image, BYTES)).error).toMatchObject({ statusCode: '409' })
    expect((await own.upload(`${path}x`, Buffer.concat([image, image]), BYTES)).error).toMatchObject({
      statusCode: '413',
    })
    expect((await foreign.upload(`${writer.id}/x.ovat`, image, BYTES)).error).toMatchObject({ statusCode: '403' })
    expect((await foreign.download(path)).error).not.toBeNull()
    expect((await foreign.remove([path])).data).toEqual([])

    expect((await own.exists(path)).data).toBe(true)
    expect((await foreign.exists(path)).data).toBe(false)
    const downloaded = await dataOf(own.download(path))
    expect(Buffer.from(await downloaded.arrayBuffer()).equals(image)).toBe(true)
    expect((await own.remove([path])).data).toHaveLength(1)
    expect((await own.download(path)).error?.message).toBe('Object not found')
  })
})

describe('tokens and switches', () => {
  test('a forged, a foreign and an expired token open nothing', async () => {
    const { session, client, id } = await newWriter()
    const [header, payload, signature] = session.access_token.split('.')
    const claims = JSON.parse(Buffer.from(payload ?? '', 'base64url').toString())
    const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
    const forged = [
      `${header}.${encode({ ...claims, role: 'service_role' })}.${signature}`,
      `${encode({ alg: 'none', typ: 'JWT' })}.${payload}.`,
      'nonsense',
    ]
    for (const token of forged) {
      const answer = await newClient({ Authorization: `Bearer ${token}` })
        .from('entries')
        .select()
      expect(answer).toMatchObject({ status: 401, error: { code: 'PGRST301' } })
    }
    backend.switches.clockOffsetSeconds = 2 * 3600
    const expired = newClient({ Authorization: `Bearer ${session.access_token}` })
    expect((await expired.from('entries').select()).error?.message).toBe('JWT expired')

    // The row's time follows the server's clock as well.
    const { data } = await client.auth.signInWithPassword({ email: claims.email, password: PASSWORD })
    expect(data.user?.id).toBe(id)
    const written = await dataOf(client.from('entries').insert(entry('2024-05-01')).select('updated_at').single())
    expect(Date.parse(written.updated_at) - Date.now()).toBeGreaterThan(7000_000)
  })

  test('one device is cut off while another of the same account goes on', async () => {
    const { client, email, session } = await newWriter()
    const other = newClient()
    await other.auth.signInWithPassword({ email, password: PASSWORD })
    const claims = JSON.parse(Buffer.from(session.access_token.split('.')[1] ?? '', 'base64url').toString())
    backend.switches.cutOff = [claims.session_id]
    expect((await client.from('entries').select().retry(false)).error?.message).toContain('fetch failed')
    expect((await other.from('entries').select().retry(false)).error).toBeNull()
  })

  test('only the page of the window may read, and only under a name of this machine', async () => {
    const { port } = new URL(backend.url)
    const ask = (host: string) =>
      new Promise<IncomingMessage>((resolve) => get({ port, path: '/auth/v1/health', headers: { host } }, resolve))
    expect((await ask('a-page.example')).statusCode).toBe(403)
    const { statusCode, headers } = await ask(`localhost:${port}`)
    expect([statusCode, headers['access-control-allow-origin']]).toEqual([401, PAGE_ORIGIN])
  })

  test('delay, error, cut connection and token life are switched from outside', async () => {
    const health = () => fetch(`${backend.url}/auth/v1/health`, { headers: { apikey: backend.publishableKey } })
    const set = (switches: Record<string, unknown>) =>
      fetch(`${backend.url}/dev/switches`, { method: 'PATCH', body: JSON.stringify(switches) })
    expect((await health()).status).toBe(200)
    expect((await fetch(`${backend.url}/auth/v1/health`)).status).toBe(401)

    await set({ failWith: 503 })
    expect((await health()).status).toBe(503)
    await set({ path: '/rest' })
    expect((await health()).status).toBe(200)
    await set({ path: '/', failWith: null, unreachable: true })
    await expect(health()).rejects.toThrow('fetch failed')
    await set({ unreachable: false, delayMs: 120, tokenSeconds: 5 })
    const started = performance.now()
    expect((await health()).status).toBe(200)
    expect(performance.now() - started).toBeGreaterThan(110)
    expect((await set({ unreachabel: true })).status).toBe(400)
    await set({ delayMs: 0 })
    expect((await newWriter()).session.expires_in).toBe(5)
  })
})
