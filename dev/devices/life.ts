/**
 * Some weeks in the life of a journal on two or three devices: people write the same days, offline or not, with clocks that
 * are wrong, while programs and sync cycles are killed. In the end everyone is online until nothing changes any more. Then
 * all must hold the same, and every sentence must be there that nobody who saw it took out.
 */

import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import type { Backend } from '../backend/server.ts'
import { DEFAULT_SWITCHES } from '../backend/switches.ts'
import { type Chance, createChance } from '../journal/chance.ts'
import { signUp, type TestAccount } from '../test-account.ts'
import type { Device } from './device.ts'
import { sentencesIn } from './sentences.ts'

const DAYS = ['2020-01-06', '2020-01-07']
const CLOCKS = [0, 0, 5_000, -5_000, 300_000, -300_000, 86_400_000, -86_400_000]
const ROUNDS = 25

interface Seat {
  device: Device
  /** How far its clock is off. */
  clock: number
  session: string
  isOnline: boolean
  cycle: Promise<unknown> | null
  /** On the page, and not yet known to be in the journal. */
  unsaved: Set<string>
}

export async function live(backend: Backend, devices: Device[], seed: number, say: (event: string) => void = () => {}) {
  const chance = createChance(seed)
  Object.assign(backend.switches, DEFAULT_SWITCHES, { tokenSeconds: 1e9 })
  await backend.sql('select orvale_collect_garbage()') // of last night
  const account = await signUp(backend)
  const seats: Seat[] = []
  for (const device of devices.slice(0, 2 + (seed % 2))) seats.push(await sitDown(backend, account, device, chance))

  const chapter = chance.uuid()
  const written = new Set<string>()
  const takenOut = new Set<string>()
  const finishedTexts = new Set<string>()
  let counter = 0
  const sentence = () => `s${++counter}`

  /** The backend forgets what was deleted before. Whoever was offline all the time has been away too long. */
  let daysPassed = 0
  async function passTime(days: number) {
    await Promise.all(seats.map(({ cycle }) => cycle)) // none lasts for days
    daysPassed += days
    backend.switches.clockOffsetSeconds = daysPassed * 86_400
    await backend.sql(`select orvale_collect_garbage(make_interval(days => ${90 - daysPassed}))`)
    await backend.sql(`update gc_metadata set updated_at = now() + make_interval(days => ${daysPassed})`)
    for (const { device, clock } of seats) await device.setClock(daysPassed * 86_400_000 + clock)
    say(`${days} days pass`)
  }

  const tellBackend = () => {
    backend.switches.cutOff = seats.filter(({ isOnline }) => !isOnline).map(({ session }) => session)
  }

  /** What a person does at a device, each as often as its number says. */
  const acts: [number, string, (seat: Seat) => Promise<unknown>][] = [
    [14, 'opens a day', ({ device }) => device.open(chance.pick(DAYS))],
    [30, 'writes', write],
    [
      7,
      'takes out',
      async ({ device }) => {
        const gone = await device.cut(chance.next(), chance.happens(0.5))
        for (const each of gone) takenOut.add(each)
        return gone
      },
    ],
    [4, 'adds a photo', ({ device }) => device.addPhoto(sentence().replace('s', 'p'))],
    [16, 'saves', save],
    [
      4,
      'finishes',
      async ({ device }) => {
        const text = await device.finish()
        if (text) finishedTexts.add(`${text}`)
        return text
      },
    ],
    [3, 'reopens', ({ device }) => device.reopen()],
    [
      2,
      'deletes a day',
      async ({ device }) => {
        const gone = await device.deleteDay(chance.pick(DAYS))
        for (const each of gone) takenOut.add(each)
        return gone
      },
    ],
    [
      5,
      'leaves the page',
      async (seat) => {
        await seat.device.leave()
        settle(seat)
      },
    ],
    [3, 'analyses', ({ device }) => device.analyse(chance.pick(DAYS), sentence(), chance.next())],
    [3, 'illustrates', ({ device }) => device.illustrate(chance.next())],
    [
      4,
      'renames',
      ({ device }) =>
        device.rename(chance.pick(['threads', 'chats', 'moments', 'reflection_personas']), chance.next(), sentence()),
    ],
    [4, 'chats', ({ device }) => device.chat(chance.next(), sentence())],
    [
      2,
      'deletes',
      ({ device }) =>
        device.deleteFrom(chance.pick(['threads', 'chats', 'moments', 'reflection_personas']), chance.next()),
    ],
    [2, 'pins', ({ device }) => device.pin(chance.pick(DAYS))],
    [1, 'sets a name', ({ device }) => device.setName(sentence())],
    [1, 'writes a chapter', ({ device }) => device.writeChapter(chapter, sentence())],
    [2, 'is killed', kill],
  ]

  async function write(seat: Seat) {
    const text = sentence()
    const isTaken = await seat.device.add(text, chance.next(), chance.happens(0.6))
    if (isTaken) seat.unsaved.add(text)
    return isTaken && text
  }
  async function save(seat: Seat) {
    await seat.device.save()
    settle(seat)
  }
  function settle({ unsaved }: Seat) {
    for (const text of unsaved) written.add(text)
    unsaved.clear()
  }
  /** At any moment, perhaps in the middle of a save. What was not confirmed may be gone. */
  async function kill(seat: Seat) {
    seat.device.save().catch(() => {})
    await new Promise((resolve) => setTimeout(resolve, chance.between(0, 6)))
    await seat.device.killAndStart()
    seat.unsaved.clear()
  }
  function synchronise(seat: Seat) {
    const steps = chance.happens(0.25) ? chance.between(1, 90) : undefined
    const cycle = seat.device.sync('normal', steps).then(
      (result) =>
        say(
          `${seats.indexOf(seat)} ends a cycle: ${result?.outcome ?? `killed after ${steps}`} ${result?.error ?? ''}`,
        ),
      () => {},
    )
    seat.cycle = cycle.then(() => {
      seat.cycle = null
    })
  }

  const choices = acts.flatMap(([weight, name, act]) => Array.from({ length: weight }, () => ({ name, act })))
  for (let left = chance.between(60, 220); left > 0; left--) {
    const seat = chance.pick(seats)
    if (chance.happens(0.06)) {
      seat.isOnline = !seat.isOnline
      tellBackend()
      say(`${seats.indexOf(seat)} is ${seat.isOnline ? 'online' : 'offline'}`)
    }
    if (chance.happens(0.02)) {
      backend.switches.clockOffsetSeconds = daysPassed * 86_400 + chance.pick([0, 1, -1, 60, -60])
    }
    if (chance.happens(0.01)) await passTime(chance.pick([10, 50, 100]))
    if (!seat.cycle && chance.happens(0.25)) synchronise(seat)
    if (seat.cycle && chance.happens(0.3)) await seat.cycle
    const { name, act } = chance.pick(choices)
    const answer = await act(seat).catch((error: Error) => {
      throw new Error(`Seed ${seed}: ${name}: ${error.message}`)
    })
    say(`${seats.indexOf(seat)} ${name} ${answer === undefined ? '' : JSON.stringify(answer)}`)
  }

  for (const seat of seats) {
    await seat.device.leave()
    settle(seat)
    seat.isOnline = true
    await seat.cycle
  }
  tellBackend()
  say('everyone is online')
  await becomeQuiet(seats, seed, say)
  await compare(seats, seed)
  const days = await seats[0]?.device.sql('select * from entries where deleted_at is null')
  const there = sentencesIn(days?.map(({ content }) => content))
  const lost = [...written].filter((text) => !takenOut.has(text) && !there.includes(text))
  if (lost.length > 0) throw new Error(`Seed ${seed}: lost ${lost}`)
  for (const { content, is_finished } of days ?? []) {
    const text = `${sentencesIn(JSON.parse(String(content ?? '[]')))}`
    if (is_finished && !finishedTexts.has(text)) throw new Error(`Seed ${seed}: finished unseen: ${text}`)
  }
  const came = there.filter((text) => takenOut.has(text))
  return { written: written.size, returned: came.length, doubled: there.length - new Set(there).size }
}

async function sitDown(backend: Backend, account: TestAccount, device: Device, chance: Chance): Promise<Seat> {
  const accessToken = await account.signIn()
  const { url, publishableKey } = backend
  const { userId } = account
  const clock = chance.pick(CLOCKS)
  await device.begin({ userId, accessToken, backend: { url, publishableKey }, clockOffsetMs: clock })
  const claims = JSON.parse(Buffer.from(accessToken.split('.')[1] ?? '', 'base64url').toString())
  return { device, clock, session: claims.session_id, isOnline: true, cycle: null, unsaved: new Set() }
}

async function becomeQuiet(seats: Seat[], seed: number, say: (event: string) => void) {
  let last = ''
  for (let round = 0; round < ROUNDS; round++) {
    let isQuiet = true
    for (const { device } of seats) {
      await device.embed()
      const result = await device.sync()
      const unsynced = await device.countUnsynced()
      const changes = [...(result?.pullResults ?? []), ...(result?.pushResults ?? [])].filter(
        (table) =>
          table.status !== 'success' || ('pulled' in table ? table.pulled + table.waiting > 0 : table.pushed > 0),
      )
      last = JSON.stringify({ outcome: result?.outcome, error: result?.error, changes, unsynced })
      say(last)
      if (result?.outcome !== 'success' || changes.length > 0 || Object.keys(unsynced).length > 0) isQuiet = false
    }
    if (isQuiet) return
  }
  throw new Error(`Seed ${seed}: it never becomes quiet: ${last}`)
}

async function compare(seats: Seat[], seed: number) {
  for (const table of SYNCED_TABLES) {
    const [first = [], ...others] = await Promise.all(seats.map(({ device }) => device.dump(table)))
    others.forEach((other, index) => {
      const only = [first.filter((row) => !other.includes(row)), other.filter((row) => !first.includes(row))]
      if (only.flat().length === 0) return
      const [here, there] = only.map((rows) => rows.map((row) => `\n   ${describe(row)}`).join(''))
      throw new Error(`Seed ${seed}: ${table} differs. On 0:${here}\n  on ${index + 1}:${there}`)
    })
  }
  for (const { device } of seats) {
    const missing = await device.missingPhotos()
    if (missing.length > 0) throw new Error(`Seed ${seed}: photos are missing: ${missing}`)
  }
}

/** A day by its sentences, anything else by its first columns. */
function describe(row: string): string {
  const { id, entry_date, content, updated_at, is_finished } = JSON.parse(row)
  return entry_date
    ? JSON.stringify({ id, entry_date, updated_at, is_finished, text: `${sentencesIn(content)}` })
    : row.slice(0, 300)
}
