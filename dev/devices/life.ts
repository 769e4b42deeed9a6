/**
 * Simulates a journal on two or three devices. Random actions change the same days on all devices, sometimes offline
 * and with wrong clocks, while programs and sync cycles are killed at random.
 *
 * At the end, all devices sync until nothing changes any more. Then their journals must be the same. They must contain
 * every sentence that was written, except for those that were removed.
 */

import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import type { Backend } from '../backend/server.ts'
import { DEFAULT_SWITCHES } from '../backend/switches.ts'
import { type Chance, createChance } from '../journal/chance.ts'
import { signUp, type TestAccount } from '../test-account.ts'
import type { Device } from './device.ts'
import { sentencesIn } from './sentences.ts'

const DAYS = ['2020-01-06', '2020-01-07']
const CLOCK_OFFSETS_MS = [0, 0, 5_000, -5_000, 300_000, -300_000, 86_400_000, -86_400_000]
const MAX_SYNC_ROUNDS = 25

/** A device that takes part in the simulation. */
interface Participant {
  device: Device
  /** How far the device's clock is ahead of the right time. */
  clockOffsetMs: number
  sessionId: string
  isOnline: boolean
  syncCycle: Promise<unknown> | null
  /** Sentences on the open page that may not have been saved yet. */
  unsavedSentences: Set<string>
}

export async function simulateDevices(
  backend: Backend,
  devices: Device[],
  seed: number,
  log: (event: string) => void = () => {},
) {
  const random = createChance(seed)
  Object.assign(backend.switches, DEFAULT_SWITCHES, { tokenSeconds: 1e9 })
  await backend.sql('select orvale_collect_garbage()') // deletes what earlier simulations have left
  const account = await signUp(backend)
  const participants: Participant[] = []
  for (const device of devices.slice(0, 2 + (seed % 2)))
    participants.push(await startParticipant(backend, account, device, random))

  const chapter = random.uuid()
  const savedSentences = new Set<string>()
  const removedSentences = new Set<string>()
  const finishedTexts = new Set<string>()
  let sentenceCount = 0
  const newSentence = () => `s${++sentenceCount}`

  /**
   * Moves the clocks of all devices and of the backend forward. The backend then permanently deletes old tombstones. A
   * device that has been offline for longer can't learn of these deletions by a normal sync.
   */
  let daysPassed = 0
  async function passTime(days: number) {
    await Promise.all(participants.map(({ syncCycle }) => syncCycle)) // a sync cycle never lasts for days
    daysPassed += days
    backend.switches.clockOffsetSeconds = daysPassed * 86_400
    await backend.sql(`select orvale_collect_garbage(make_interval(days => ${90 - daysPassed}))`)
    await backend.sql(`update gc_metadata set updated_at = now() + make_interval(days => ${daysPassed})`)
    for (const { device, clockOffsetMs } of participants) await device.setClock(daysPassed * 86_400_000 + clockOffsetMs)
    log(`${days} days pass`)
  }

  const updateBackendConnections = () => {
    backend.switches.cutOff = participants.filter(({ isOnline }) => !isOnline).map(({ sessionId }) => sessionId)
  }

  /** The actions of a user. The first number is the relative frequency of the action. */
  const actions: [frequency: number, name: string, act: (participant: Participant) => Promise<unknown>][] = [
    [14, 'opens a day', ({ device }) => device.open(random.pick(DAYS))],
    [30, 'writes', write],
    [
      7,
      'removes text',
      async ({ device }) => {
        const removed = await device.cut(random.next(), random.happens(0.5))
        for (const sentence of removed) removedSentences.add(sentence)
        return removed
      },
    ],
    [4, 'adds a photo', ({ device }) => device.addPhoto(newSentence().replace('s', 'p'))],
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
        const removed = await device.deleteDay(random.pick(DAYS))
        for (const sentence of removed) removedSentences.add(sentence)
        return removed
      },
    ],
    [
      5,
      'leaves the page',
      async (participant) => {
        await participant.device.leave()
        markAsSaved(participant)
      },
    ],
    [3, 'analyses', ({ device }) => device.analyse(random.pick(DAYS), newSentence(), random.next())],
    [3, 'links a photo', ({ device }) => device.linkImage(random.next())],
    [
      4,
      'renames',
      ({ device }) =>
        device.rename(
          random.pick(['threads', 'chats', 'moments', 'reflection_personas']),
          random.next(),
          newSentence(),
        ),
    ],
    [4, 'chats', ({ device }) => device.chat(random.next(), newSentence())],
    [
      2,
      'deletes',
      ({ device }) =>
        device.deleteFrom(random.pick(['threads', 'chats', 'moments', 'reflection_personas']), random.next()),
    ],
    [2, 'pins', ({ device }) => device.pin(random.pick(DAYS))],
    [1, 'sets a name', ({ device }) => device.setName(newSentence())],
    [1, 'writes a chapter', ({ device }) => device.writeChapter(chapter, newSentence())],
    [2, 'is killed', kill],
  ]

  async function write(participant: Participant) {
    const text = newSentence()
    const isTaken = await participant.device.add(text, random.next(), random.happens(0.6))
    if (isTaken) participant.unsavedSentences.add(text)
    return isTaken && text
  }
  async function save(participant: Participant) {
    await participant.device.save()
    markAsSaved(participant)
  }
  function markAsSaved({ unsavedSentences }: Participant) {
    for (const text of unsavedSentences) savedSentences.add(text)
    unsavedSentences.clear()
  }
  /**
   * Kills the device's process, perhaps in the middle of a save. So sentences may be lost if their save wasn't
   * confirmed.
   */
  async function kill(participant: Participant) {
    participant.device.save().catch(() => {})
    await new Promise((resolve) => setTimeout(resolve, random.between(0, 6)))
    await participant.device.killAndStart()
    participant.unsavedSentences.clear()
  }
  function startSyncCycle(participant: Participant) {
    const maxRequests = random.happens(0.25) ? random.between(1, 90) : undefined
    const syncCycle = participant.device.sync('normal', maxRequests).then(
      (result) =>
        log(
          `${participants.indexOf(participant)} ends a sync cycle: ${result?.outcome ?? `killed after ${maxRequests}`} ${result?.error ?? ''}`,
        ),
      () => {},
    )
    participant.syncCycle = syncCycle.then(() => {
      participant.syncCycle = null
    })
  }

  const weightedActions = actions.flatMap(([frequency, name, act]) =>
    Array.from({ length: frequency }, () => ({ name, act })),
  )
  for (let actionsLeft = random.between(60, 220); actionsLeft > 0; actionsLeft--) {
    const participant = random.pick(participants)
    if (random.happens(0.06)) {
      participant.isOnline = !participant.isOnline
      updateBackendConnections()
      log(`${participants.indexOf(participant)} is ${participant.isOnline ? 'online' : 'offline'}`)
    }
    if (random.happens(0.02)) {
      backend.switches.clockOffsetSeconds = daysPassed * 86_400 + random.pick([0, 1, -1, 60, -60])
    }
    if (random.happens(0.01)) await passTime(random.pick([10, 50, 100]))
    if (!participant.syncCycle && random.happens(0.25)) startSyncCycle(participant)
    if (participant.syncCycle && random.happens(0.3)) await participant.syncCycle
    const { name, act } = random.pick(weightedActions)
    const result = await act(participant).catch((error: Error) => {
      throw new Error(`Seed ${seed}: ${name}: ${error.message}`)
    })
    log(`${participants.indexOf(participant)} ${name} ${result === undefined ? '' : JSON.stringify(result)}`)
  }

  for (const participant of participants) {
    await participant.device.leave()
    markAsSaved(participant)
    participant.isOnline = true
    await participant.syncCycle
  }
  updateBackendConnections()
  log('everyone is online')
  await syncUntilStable(participants, seed, log)
  await compareJournals(participants, seed)
  const days = await participants[0]?.device.sql('select * from entries where deleted_at is null')
  const finalSentences = sentencesIn(days?.map(({ content }) => content))
  const lostSentences = [...savedSentences].filter(
    (text) => !removedSentences.has(text) && !finalSentences.includes(text),
  )
  if (lostSentences.length > 0) throw new Error(`Seed ${seed}: lost ${lostSentences}`)
  for (const { content, is_finished } of days ?? []) {
    const text = `${sentencesIn(JSON.parse(String(content ?? '[]')))}`
    if (is_finished && !finishedTexts.has(text)) throw new Error(`Seed ${seed}: nobody has finished this text: ${text}`)
  }
  const restoredSentences = finalSentences.filter((text) => removedSentences.has(text))
  return {
    written: savedSentences.size,
    restored: restoredSentences.length,
    duplicated: finalSentences.length - new Set(finalSentences).size,
  }
}

async function startParticipant(
  backend: Backend,
  account: TestAccount,
  device: Device,
  random: Chance,
): Promise<Participant> {
  const accessToken = await account.signIn()
  const { url, publishableKey } = backend
  const { userId } = account
  const clockOffsetMs = random.pick(CLOCK_OFFSETS_MS)
  await device.begin({ userId, accessToken, backend: { url, publishableKey }, clockOffsetMs })
  const claims = JSON.parse(Buffer.from(accessToken.split('.')[1] ?? '', 'base64url').toString())
  return {
    device,
    clockOffsetMs,
    sessionId: claims.session_id,
    isOnline: true,
    syncCycle: null,
    unsavedSentences: new Set(),
  }
}

async function syncUntilStable(participants: Participant[], seed: number, log: (event: string) => void) {
  let lastReport = ''
  for (let syncRound = 0; syncRound < MAX_SYNC_ROUNDS; syncRound++) {
    let isStable = true
    for (const { device } of participants) {
      await device.addMissingEmbeddings()
      const result = await device.sync()
      const unsynced = await device.countUnsynced()
      const changes = [...(result?.pullResults ?? []), ...(result?.pushResults ?? [])].filter(
        (table) =>
          table.status !== 'success' || ('pulled' in table ? table.pulled + table.waiting > 0 : table.pushed > 0),
      )
      lastReport = JSON.stringify({ outcome: result?.outcome, error: result?.error, changes, unsynced })
      log(lastReport)
      if (result?.outcome !== 'success' || changes.length > 0 || Object.keys(unsynced).length > 0) isStable = false
    }
    if (isStable) return
  }
  throw new Error(`Seed ${seed}: the devices never stop exchanging changes: ${lastReport}`)
}

async function compareJournals(participants: Participant[], seed: number) {
  for (const table of SYNCED_TABLES) {
    const [first = [], ...others] = await Promise.all(participants.map(({ device }) => device.dump(table)))
    others.forEach((other, index) => {
      const differences = [first.filter((row) => !other.includes(row)), other.filter((row) => !first.includes(row))]
      if (differences.flat().length === 0) return
      const [firstOnly, otherOnly] = differences.map((rows) => rows.map((row) => `\n   ${describeRow(row)}`).join(''))
      throw new Error(`Seed ${seed}: ${table} differs. On 0:${firstOnly}\n  on ${index + 1}:${otherOnly}`)
    })
  }
  for (const { device } of participants) {
    const missing = await device.missingPhotos()
    if (missing.length > 0) throw new Error(`Seed ${seed}: photos are missing: ${missing}`)
  }
}

/**
 * Shortens a row for an error message. An entry is shown with its sentences, and other rows with their first columns.
 */
function describeRow(row: string): string {
  const { id, entry_date, content, updated_at, is_finished } = JSON.parse(row)
  return entry_date
    ? JSON.stringify({ id, entry_date, updated_at, is_finished, text: `${sentencesIn(content)}` })
    : row.slice(0, 300)
}
