import { randomUUID } from 'node:crypto'
import { get, type IncomingMessage } from 'node:http'
import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import { PAGE_ORIGIN } from '#shared/page-origin.ts'
import { type Backend, startBackend } from './server.ts'
import { DEFAULT_SWITCHES } from './switches.ts'

// These tests use the same client library as the program.

let backend: Backend
const printed: string[] = []

beforeAll(async () => {
  backend = await startBackend({ port: 0, print: (text) => printed.push(text) })
})
afterAll(() => backend.close())
afterEach(() => {
  Object.assign(backend.switches, DEFAULT_SWITCHES)
})

/** The client library requires a WebSocket class, which Node.js 20 doesn't have. These tests never open a WebSocket. */
class NoWebSocket {}

function createTestClient(headers: Record<string, string> = {}, { url, publishableKey } = backend): SupabaseClient {
  return createClient(url, publishableKey, {
    auth: {
      flowType: 'pkce',
      persistSession: true,
      autoRefreshToken: false,
      storageKey: randomUUID(),
      storage: createMemoryStorage(),
    },
    global: { headers },
    realtime: { transport: NoWebSocket as never },
  })
}

function createMemoryStorage() {
  const items = new Map<string, string>()
  return {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  }
}

const createEmail = () => `${randomUUID()}@example.com`
const PASSWORD = 'correct horse'

const getLastLinkTo = (email: string) => backend.mails.findLast((mail) => mail.to === email)?.link ?? ''

async function signUpNewUser() {
  const email = createEmail()
  const client = createTestClient()
  await client.auth.signUp({ email, password: PASSWORD })
  await fetch(getLastLinkTo(email))
  const { data, error } = await client.auth.signInWithPassword({ email, password: PASSWORD })
  if (error) throw error
  return { client, email, id: data.user.id, session: data.session }
}

/** Returns the data of a response. If the request failed, throws the backend's error, so that the test shows it. */
async function getData<Data>(request: PromiseLike<{ data: Data; error: unknown }>): Promise<NonNullable<Data>> {
  const { data, error } = await request
  if (error) throw error
  return data as NonNullable<Data>
}

const createEntry = (day: string, more: Record<string, unknown> = {}) => ({
  id: randomUUID(),
  entry_date: day,
  content: 'OV2:text',
  ...more,
})

describe('accounts', () => {
  test('a new user must open the mailed link before signing in, and each link works once', async () => {
    const email = createEmail()
    const { auth } = createTestClient()
    const signUp = await auth.signUp({
      email,
      password: PASSWORD,
      options: { emailRedirectTo: 'https://x.invalid/ok' },
    })
    expect(signUp).toMatchObject({ error: null, data: { session: null, user: { email } } })

    expect((await auth.signInWithPassword({ email, password: PASSWORD })).error?.message).toBe('Email not confirmed')
    const firstLink = getLastLinkTo(email)
    expect(printed.join('\n')).toContain(firstLink)
    expect((await auth.resend({ type: 'signup', email })).error).toBeNull()
    expect(getLastLinkTo(email)).not.toBe(firstLink)

    expect((await fetch(getLastLinkTo(email))).status).toBe(200)
    expect((await fetch(getLastLinkTo(email))).status).toBe(410)
    expect((await auth.signInWithPassword({ email, password: 'wrong horse' })).error?.code).toBe('invalid_credentials')
    const signIn = await auth.signInWithPassword({ email: email.toUpperCase(), password: PASSWORD })
    expect(signIn.data.user?.id).toBe(signUp.data.user?.id)
    expect((await auth.getClaims()).data?.claims).toMatchObject({ sub: signUp.data.user?.id, email })
  })

  test('new users are signed in at once if the backend does not ask for a confirmation', async () => {
    const openBackend = await startBackend({ port: 0, autoConfirmEmails: true })
    const { auth } = createTestClient({}, openBackend)
    const account = { email: createEmail(), password: PASSWORD }
    const { data } = await auth.signUp(account)
    expect((await auth.getUser()).data.user).toMatchObject({ id: data.user?.id, email: account.email })
    expect((await auth.signUp(account)).error?.message).toBe('User already registered')
    await openBackend.close()
  })

  test('a forgotten password can be replaced with a link from a mail', async () => {
    const { email } = await signUpNewUser()
    const password = 'battery staple'
    const send = (form: Record<string, string>) =>
      fetch(`${backend.url}/auth/v1/new-password`, { method: 'POST', body: new URLSearchParams(form) })
    const mailCount = backend.mails.length
    expect((await send({ email: createEmail() })).status).toBe(200)
    expect(backend.mails).toHaveLength(mailCount)

    await send({ email })
    const token = new URL(getLastLinkTo(email)).searchParams.get('token') ?? ''
    expect(await (await fetch(getLastLinkTo(email))).text()).toContain(token)
    expect((await send({ token, password: 'short' })).status).toBe(422)
    expect((await send({ token, password })).status).toBe(200)
    expect((await send({ token, password: 'somebody else' })).status).toBe(410)
    expect((await createTestClient().auth.signInWithPassword({ email, password })).error).toBeNull()
  })

  test('signing up with an existing email address neither reveals nor changes the account', async () => {
    const owner = await signUpNewUser()
    const mailCount = backend.mails.length
    const otherUser = createTestClient()
    const { data, error } = await otherUser.auth.signUp({ email: owner.email, password: 'another password' })
    expect(error).toBeNull()
    expect(data.user?.id).not.toBe(owner.id)
    expect(backend.mails).toHaveLength(mailCount)
    const { error: refused } = await otherUser.auth.signInWithPassword({
      email: owner.email,
      password: 'another password',
    })
    expect(refused?.code).toBe('invalid_credentials')
  })

  test('each refresh replaces the refresh token, and using an old one much later ends the session', async () => {
    const { client, session } = await signUpNewUser()
    const refreshed = await client.auth.refreshSession()
    expect(refreshed.data.session?.refresh_token).not.toBe(session.refresh_token)
    expect((await client.auth.getUser()).error).toBeNull()

    const thief = createTestClient()
    const oldToken = { refresh_token: session.refresh_token }
    expect((await thief.auth.refreshSession(oldToken)).error).toBeNull()
    backend.switches.clockOffsetSeconds = 60
    expect((await thief.auth.refreshSession(oldToken)).error?.code).toBe('refresh_token_already_used')
    expect((await client.auth.refreshSession()).error?.code).toBe('refresh_token_not_found')
  })

  test('a Google sign-in opens Orvale with a code that only works for the client that began it', async () => {
    const { auth } = createTestClient()
    const { data } = await auth.signInWithOAuth({
      provider: 'google',
      options: { redirectTo: 'https://www.example.com/auth/callback?next=/home', skipBrowserRedirect: true },
    })
    const email = createEmail()
    const signInAtGoogle = async () => {
      const form = await (await fetch(data.url ?? '')).text()
      const fields = [...form.matchAll(/name="(\w+)" value="([^"]*)"/g)].map(([, name, value]) => [name, value])
      const body = new URLSearchParams([...fields, ['email', email]] as [string, string][])
      const page = await (await fetch(data.url ?? '', { method: 'POST', body })).text()
      const link = new URL((/href="([^"]+)"/.exec(page)?.[1] ?? '').replaceAll('&#38;', '&'))
      expect(link.href).toMatch(/^orvale:\/\/auth\/callback\?next=/)
      return link.searchParams.get('code') ?? ''
    }

    const thief = createTestClient()
    await thief.auth.signInWithOAuth({ provider: 'google', options: { skipBrowserRedirect: true } })
    expect((await thief.auth.exchangeCodeForSession(await signInAtGoogle())).error?.code).toBe('bad_code_verifier')
    const code = await signInAtGoogle()
    expect((await auth.exchangeCodeForSession(code)).data.user?.email).toBe(email)
  })

  test.each([
    ['local', ['signed out', 'signed in', 'signed in']],
    ['others', ['signed in', 'signed out', 'signed out']],
    ['global', ['signed out', 'signed out', 'signed out']],
  ] as const)('signing out with the scope "%s" ends the right sessions', async (scope, expected) => {
    const { client, email, session } = await signUpNewUser()
    const others = [createTestClient(), createTestClient()]
    for (const other of others) await other.auth.signInWithPassword({ email, password: PASSWORD })
    expect((await client.auth.signOut({ scope })).error).toBeNull()
    const states = [
      (await createTestClient().auth.setSession(session)).error,
      ...(await Promise.all(others.map(async (other) => (await other.auth.refreshSession()).error))),
    ]
    expect(states.map((error) => (error ? 'signed out' : 'signed in'))).toEqual(expected)
  })

  test('deleting an account also deletes its journal, keys and files', async () => {
    const owner = await signUpNewUser()
    const other = await signUpNewUser()
    const path = `${owner.id}/${randomUUID()}.ovat`
    const day = createEntry('2024-05-01')
    const moment = { id: randomUUID(), entry_id: day.id, date: '2024-05-01' }
    const rows: [string, Record<string, unknown>][] = [
      ['entries', day],
      ['moments', moment],
      ['quotes', { id: randomUUID(), moment_id: moment.id, content: 'OV2:quote' }],
      ['user_keys', { wrapped_dek: 'OV2:key', salt: 'salt' }],
    ]
    for (const [table, row] of rows) {
      expect((await owner.client.from(table).insert(row)).error).toBeNull()
    }
    await getData(owner.client.storage.from('entry-attachments').upload(path, Buffer.from('x'), BYTES))
    await getData(other.client.from('entries').insert(createEntry('2024-05-01')).select())

    const headers = { authorization: `Bearer ${owner.session.access_token}` }
    const contact = { method: 'POST', headers, body: JSON.stringify({ email: owner.email }) }
    expect((await fetch(`${backend.url}/functions/v1/resend-create-contact`, contact)).status).toBe(200)
    const deletion = await fetch(`${backend.url}/functions/v1/delete-account`, { method: 'DELETE', headers })
    expect(deletion.status).toBe(200)

    const remaining = await backend.sql<{ rows: number }>(
      `select (select count(*) from entries where user_id = $1) + (select count(*) from moments where user_id = $1)
         + (select count(*) from user_keys where user_id = $1) + (select count(*) from storage.objects where name = $2)
         + (select count(*) from auth.users where id = $1) as rows`,
      [owner.id, path],
    )
    expect(remaining).toEqual([{ rows: 0 }])
    expect(await getData(other.client.from('entries').select('id'))).toHaveLength(1)
    expect((await owner.client.auth.getUser()).error).not.toBeNull()
  })
})

const BYTES = { contentType: 'application/octet-stream' }

describe('tables', () => {
  test('inserts, updates and upserts rows, and returns them', async () => {
    const { client, id: userId } = await signUpNewUser()
    const row = createEntry('2024-05-01', { word_count: 3 })
    const inserted = await getData(client.from('entries').insert(row).select('updated_at').single())
    expect(inserted.updated_at).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,6})?\+00:00$/)

    const changed = await getData(
      client.from('entries').update({ content: `it's "new"; --` }).eq('id', row.id).select('*').single(),
    )
    expect(changed).toMatchObject({ ...row, content: `it's "new"; --`, user_id: userId, deleted_at: null })
    expect(changed.updated_at > inserted.updated_at).toBe(true)

    await getData(
      client
        .from('entries')
        .upsert([{ ...row, word_count: 4 }, createEntry('2024-05-02', { word_count: 5 })])
        .select(),
    )
    const counts = await getData(client.from('entries').select('word_count').order('entry_date'))
    expect(counts).toEqual([{ word_count: 4 }, { word_count: 5 }])

    const report = { user_id: userId, platform: 'linux', app_version: '1.0.0' }
    await client.from('metadata').upsert(report, { onConflict: 'user_id' })
    const second = await client.from('metadata').upsert({ ...report, app_version: '1.0.1' }, { onConflict: 'user_id' })
    expect(second.error).toBeNull()
    expect(await getData(client.from('metadata').select('app_version').maybeSingle())).toEqual({ app_version: '1.0.1' })
  })

  test('a request for a single row fails if there are none or several, and changes nothing', async () => {
    const { client } = await signUpNewUser()
    await getData(
      client
        .from('entries')
        .insert([createEntry('2024-05-01'), createEntry('2024-05-02')])
        .select(),
    )
    expect((await client.from('entries').select().eq('id', randomUUID()).single()).error?.code).toBe('PGRST116')
    expect(await client.from('entries').select().eq('id', randomUUID()).maybeSingle()).toMatchObject({
      data: null,
      error: null,
    })
    const failedUpdate = await client
      .from('entries')
      .update({ content: 'OV2:gone' })
      .is('deleted_at', null)
      .select()
      .single()
    expect(failedUpdate.error?.code).toBe('PGRST116')
    expect(await getData(client.from('entries').select('id').eq('content', 'OV2:gone'))).toEqual([])
  })

  test('supports filters, order and ranges', async () => {
    const { client } = await signUpNewUser()
    const rows = Array.from({ length: 9 }, (_, index) =>
      createEntry(`2024-05-0${index + 1}`, { word_count: index + 1 }),
    )
    Object.assign(rows[5] ?? {}, { content: 'older text' })
    await getData(client.from('entries').insert(rows).select('id'))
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
      const found = await getData(query)
      expect(found.map((row) => row.word_count).join(' ')).toBe(expected)
    }
  })

  test('each write gets a later updated_at than all earlier ones, even if the clock is set back', async () => {
    const { client } = await signUpNewUser()
    const write = async (count: number) => {
      const rows = Array.from({ length: count }, () => ({ id: randomUUID(), name: 'OV2:name' }))
      const written = await getData(client.from('threads').insert(rows).select('id,updated_at'))
      expect(written.map(({ id }) => id)).toEqual(rows.map(({ id }) => id))
      return written.map((row) => Date.parse(row.updated_at))
    }
    const times = await write(50)
    backend.switches.clockOffsetSeconds = -3600
    times.push(...(await write(2)))
    expect(times.every((time, index) => index === 0 || time > Number(times[index - 1]))).toBe(true)
  })

  test('each write takes the lock of its user before it locks any row, so that devices never block each other', async () => {
    const { id } = await signUpNewUser()
    // This database has only one connection, so no second write can wait for the lock. Instead, run an update that
    // changes no rows, and check whether it has taken the lock.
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

  test('reading a table page by page returns each row exactly once', async () => {
    const { client } = await signUpNewUser()
    const rows = Array.from({ length: 7 }, () => ({ id: randomUUID(), name: 'OV2:name' }))
    await getData(client.from('threads').insert(rows).select('id'))
    // Give all rows the same timestamp, as one statement can do on the hosted backend.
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
      const found = await getData(page)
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
    [
      'rows of another table in the same query',
      (c: SupabaseClient) => c.from('entries').select('id,moments(id)'),
      'PGRST100',
    ],
    ['an unknown filter', (c: SupabaseClient) => c.from('entries').select().ilike('content', 'x%'), 'PGRST100'],
    ['a row count', (c: SupabaseClient) => c.from('entries').select('id', { count: 'exact' }), 'PGRST122'],
    ['an update without a filter', (c: SupabaseClient) => c.from('entries').update({ content: 'x' }), '21000'],
    ['a deletion', (c: SupabaseClient) => c.from('entries').delete().eq('id', randomUUID()), 'PGRST117'],
    [
      'a second entry for a day',
      async (c: SupabaseClient) => {
        await c.from('entries').insert(createEntry('2024-05-01'))
        return c.from('entries').insert(createEntry('2024-05-01'))
      },
      '23505',
    ],
    ['an unknown procedure', (c: SupabaseClient) => c.rpc('orvale_sync_format', { extra: 1 }), 'PGRST202'],
    ['the clean-up of deleted rows to users', (c: SupabaseClient) => c.rpc('orvale_collect_garbage'), '42501'],
  ])('refuses %s', async (_case, ask, code) => {
    client ??= (await signUpNewUser()).client
    const { error } = (await ask(client)) as { error: { code: string } | null }
    expect(error?.code).toBe(code)
  })

  test('everyone can read published release notes, but no drafts', async () => {
    await backend.sql(`insert into desktop_releases (version, status, title, summary, body, published_at)
      values ('1.0.0', 'published', 'One', 'First', 'Text', now()), ('1.1.0', 'draft', 'Two', 'Next', 'Text', null)`)
    expect(await getData(createTestClient().from('desktop_releases').select('version'))).toEqual([{ version: '1.0.0' }])
  })
})

describe('two accounts', () => {
  test('a user can neither read, change nor take over the rows of another user', async () => {
    const [owner, otherUser] = await Promise.all([signUpNewUser(), signUpNewUser()])
    const row = createEntry('2024-05-01')
    await getData(owner.client.from('entries').insert(row).select())
    const { client } = otherUser
    expect(await getData(client.from('entries').select())).toEqual([])
    expect(await getData(client.from('entries').update({ content: 'x' }).eq('id', row.id).select())).toEqual([])
    expect((await client.from('entries').upsert({ ...row, content: 'x' })).error?.code).toBe('42501')
    expect((await client.from('entries').insert(createEntry('2024-05-02', { user_id: owner.id }))).error?.code).toBe(
      '42501',
    )
    const moment = { id: randomUUID(), entry_id: row.id, date: '2024-05-01' }
    expect((await client.from('moments').insert(moment)).error?.code).toBe('23503')
    expect(await getData(createTestClient().from('entries').select())).toEqual([])
  })

  test('only the owner can renew the encryption of a field, and only while the row is unchanged', async () => {
    const [owner, otherUser] = await Promise.all([signUpNewUser(), signUpNewUser()])
    const row = createEntry('2024-05-01', { content: 'old' })
    const read = await getData(owner.client.from('entries').insert(row).select('updated_at').single())
    const renew = (client: SupabaseClient, changes: Record<string, unknown> = {}) =>
      client.rpc('orvale_migrate_ciphertext', {
        p_table_name: 'entries',
        p_record_id: row.id,
        p_expected_updated_at: read.updated_at,
        p_expected_fields: { content: 'old' },
        p_new_fields: { content: 'OV2:new' },
        ...changes,
      })
    expect((await renew(otherUser.client)).data).toBe('missing')
    expect((await renew(owner.client, { p_expected_updated_at: '2024-01-01T00:00:00Z' })).data).toBe('conflict')
    expect((await renew(owner.client, { p_expected_fields: { content: 'other' } })).data).toBe('conflict')
    expect((await renew(owner.client, { p_new_fields: { content: 'plain' } })).error?.code).toBe('22023')
    expect((await renew(owner.client, { p_new_fields: { user_id: 'OV2:x' } })).error?.code).toBe('22023')
    expect((await renew(owner.client, { p_table_name: 'user_keys' })).error?.code).toBe('22023')
    expect((await renew(owner.client)).data).toBe('updated')
    expect(await getData(owner.client.from('entries').select('content,updated_at').single())).toEqual({
      content: 'OV2:new',
      updated_at: read.updated_at,
    })
    expect(await getData(owner.client.rpc('orvale_sync_format'))).toBe(2)
  })

  test('only the owner of a folder can read, upload and delete files in it', async () => {
    const [owner, otherUser] = await Promise.all([signUpNewUser(), signUpNewUser()])
    const ownFiles = owner.client.storage.from('entry-attachments')
    const otherUserFiles = otherUser.client.storage.from('entry-attachments')
    const path = `${owner.id}/${randomUUID()}.ovat`
    const image = Buffer.alloc(5 * 1024 * 1024 + 64, 7)

    expect((await ownFiles.upload(path, image, BYTES)).error).toBeNull()
    expect((await ownFiles.upload(path, image, BYTES)).error).toMatchObject({ statusCode: '409' })
    expect((await ownFiles.upload(`${path}x`, Buffer.concat([image, image]), BYTES)).error).toMatchObject({
      statusCode: '413',
    })
    expect((await otherUserFiles.upload(`${owner.id}/x.ovat`, image, BYTES)).error).toMatchObject({ statusCode: '403' })
    expect((await otherUserFiles.download(path)).error).not.toBeNull()
    expect((await otherUserFiles.remove([path])).data).toEqual([])

    expect((await ownFiles.exists(path)).data).toBe(true)
    expect((await otherUserFiles.exists(path)).data).toBe(false)
    const downloaded = await getData(ownFiles.download(path))
    expect(Buffer.from(await downloaded.arrayBuffer()).equals(image)).toBe(true)
    expect((await ownFiles.remove([path])).data).toHaveLength(1)
    expect((await ownFiles.download(path)).error?.message).toBe('Object not found')
  })
})

describe('tokens and switches', () => {
  test('forged, malformed and expired access tokens are refused', async () => {
    const { session, client, id } = await signUpNewUser()
    const [header, payload, signature] = session.access_token.split('.')
    const claims = JSON.parse(Buffer.from(payload ?? '', 'base64url').toString())
    const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
    const forged = [
      `${header}.${encode({ ...claims, role: 'service_role' })}.${signature}`,
      `${encode({ alg: 'none', typ: 'JWT' })}.${payload}.`,
      'nonsense',
    ]
    for (const token of forged) {
      const answer = await createTestClient({ Authorization: `Bearer ${token}` })
        .from('entries')
        .select()
      expect(answer).toMatchObject({ status: 401, error: { code: 'PGRST301' } })
    }
    backend.switches.clockOffsetSeconds = 2 * 3600
    const expired = createTestClient({ Authorization: `Bearer ${session.access_token}` })
    expect((await expired.from('entries').select()).error?.message).toBe('JWT expired')

    // `updated_at` follows the server's clock, too.
    const { data } = await client.auth.signInWithPassword({ email: claims.email, password: PASSWORD })
    expect(data.user?.id).toBe(id)
    const written = await getData(
      client.from('entries').insert(createEntry('2024-05-01')).select('updated_at').single(),
    )
    expect(Date.parse(written.updated_at) - Date.now()).toBeGreaterThan(7000_000)
  })

  test('one device can be cut off while another device of the same user stays connected', async () => {
    const { client, email, session } = await signUpNewUser()
    const other = createTestClient()
    await other.auth.signInWithPassword({ email, password: PASSWORD })
    const claims = JSON.parse(Buffer.from(session.access_token.split('.')[1] ?? '', 'base64url').toString())
    backend.switches.cutOff = [claims.session_id]
    expect((await client.from('entries').select().retry(false)).error?.message).toContain('fetch failed')
    expect((await other.from('entries').select().retry(false)).error).toBeNull()
  })

  test('only Orvale’s page may read responses, and only with a host name of this machine', async () => {
    const { port } = new URL(backend.url)
    const ask = (host: string) =>
      new Promise<IncomingMessage>((resolve) => get({ port, path: '/auth/v1/health', headers: { host } }, resolve))
    expect((await ask('a-page.example')).statusCode).toBe(403)
    const { statusCode, headers } = await ask(`localhost:${port}`)
    expect([statusCode, headers['access-control-allow-origin']]).toEqual([401, PAGE_ORIGIN])
  })

  test('other processes can switch on delays, errors, cut connections and short-lived tokens', async () => {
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
    expect((await signUpNewUser()).session.expires_in).toBe(5)
  })
})
