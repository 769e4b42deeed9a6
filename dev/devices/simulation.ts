/**
 * Simulates a journal on two or three devices. Random actions change the same days on all devices, sometimes offline
 * and with wrong clocks, while programs and sync cycles are killed at random.
 *
 * At the end, all devices sync until nothing changes any more. Then their journals must be the same. They must contain
 * every sentence that was written, except for those that were removed.
 */

import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import type { Backend } from '../backend/server.ts'
import { DEFAULT_SWITCHES } from '../backend/switches.ts'
import { createSeededRandom, type SeededRandom } from '../journal/random.ts'
import { signUp, type TestAccount } from '../test-account.ts'
import type { Device } from './device.ts'
import { findSentenceIds } from './sentence-ids.ts'

const DAYS = ['2020-01-06', '2020-01-07']
const CLOCK_OFFSETS_MS = [0, 0, 5_000, -5_000, 300_000, -300_000, 86_400_000, -86_400_000]
const MAX_SYNC_ROUNDS = 25
/** The backend permanently removes deleted rows (tombstones) after this many days. */
const TOMBSTONE_RETENTION_DAYS = 90
const TABLES_WITH_NAMES = ['threads', 'chats', 'moments', 'reflection_personas'] as const

/** A device that takes part in the simulation. */
interface Participant {
  /** The name of the device in messages, such as "Device 1". */
  name: string
  device: Device
  /** How far the device's clock is ahead of the right time. */
  clockOffsetMs: number
  sessionId: string
  isOnline: boolean
  /** Settles when the running sync cycle has ended. Null if none is running. */
  syncCycle: Promise<void> | null
  /** Sentences on the open page that may not have been saved yet. */
  unsavedSentences: Set<string>
}

interface Simulation {
  backend: Backend
  seed: number
  random: SeededRandom
  log: (event: string) => void
  participants: Participant[]
  daysPassed: number
  chapterId: string
  savedSentences: Set<string>
  removedSentences: Set<string>
  /** The texts of all entries that users have finished. Each text is a list of sentences, such as "s1,s5". */
  finishedTexts: Set<string>
  /** Returns a sentence that nobody has written yet, such as "s12". */
  createSentence: () => string
}

/**
 * Runs a simulation. Throws if the journals are not the same at the end, or if a sentence was lost. Returns how many
 * sentences were written, how many were restored although a user had removed them, and how many are duplicated.
 */
export async function simulateDevices(
  backend: Backend,
  devices: Device[],
  seed: number,
  log: (event: string) => void = () => {},
): Promise<{ written: number; restored: number; duplicated: number }> {
  const simulation = await startSimulation(backend, devices, seed, log)
  const { random, participants } = simulation
  for (let actionsLeft = random.between(60, 220); actionsLeft > 0; actionsLeft--) {
    const participant = random.pick(participants)
    await causeRandomEvents(participant, simulation)
    await doRandomAction(participant, simulation)
  }
  await connectAllDevices(simulation)
  await syncUntilStable(simulation)
  await compareJournals(simulation)
  return checkSentences(simulation)
}

async function startSimulation(
  backend: Backend,
  devices: Device[],
  seed: number,
  log: (event: string) => void,
): Promise<Simulation> {
  const random = createSeededRandom(seed)
  Object.assign(backend.switches, DEFAULT_SWITCHES, { tokenSeconds: 1e9 })
  await backend.sql('select orvale_collect_garbage()') // deletes what earlier simulations have left
  const account = await signUp(backend)
  const participants: Participant[] = []
  const deviceCount = 2 + (seed % 2)
  for (const [index, device] of devices.slice(0, deviceCount).entries()) {
    participants.push(await startParticipant(`Device ${index}`, device, backend, account, random))
  }
  let sentenceCount = 0
  return {
    backend,
    seed,
    random,
    log,
    participants,
    daysPassed: 0,
    chapterId: random.uuid(),
    savedSentences: new Set(),
    removedSentences: new Set(),
    finishedTexts: new Set(),
    createSentence: () => `s${++sentenceCount}`,
  }
}

async function startParticipant(
  name: string,
  device: Device,
  { url, publishableKey }: Backend,
  account: TestAccount,
  random: SeededRandom,
): Promise<Participant> {
  const accessToken = await account.signIn()
  const clockOffsetMs = random.pick(CLOCK_OFFSETS_MS)
  await device.begin({ userId: account.userId, accessToken, backend: { url, publishableKey }, clockOffsetMs })
  const [, tokenPayload = ''] = accessToken.split('.')
  const { session_id: sessionId } = JSON.parse(Buffer.from(tokenPayload, 'base64url').toString())
  return { name, device, clockOffsetMs, sessionId, isOnline: true, syncCycle: null, unsavedSentences: new Set() }
}

/**
 * Causes random events: the device goes online or offline, the backend's clock changes, some days pass, or a sync cycle
 * starts or is awaited. Often nothing happens.
 */
async function causeRandomEvents(participant: Participant, simulation: Simulation): Promise<void> {
  const { random, backend, log } = simulation
  if (random.nextBoolean(0.06)) {
    participant.isOnline = !participant.isOnline
    updateBackendConnections(simulation)
    log(`${participant.name} is ${participant.isOnline ? 'online' : 'offline'}`)
  }
  if (random.nextBoolean(0.02)) {
    backend.switches.clockOffsetSeconds = simulation.daysPassed * 86_400 + random.pick([0, 1, -1, 60, -60])
  }
  if (random.nextBoolean(0.01)) await moveClocksForward(random.pick([10, 50, 100]), simulation)
  if (!participant.syncCycle && random.nextBoolean(0.25)) startSyncCycle(participant, simulation)
  if (participant.syncCycle && random.nextBoolean(0.3)) await participant.syncCycle
}

/** Makes the backend refuse all requests of the devices that are offline. */
function updateBackendConnections({ backend, participants }: Simulation): void {
  const offlineParticipants = participants.filter(({ isOnline }) => !isOnline)
  backend.switches.cutOff = offlineParticipants.map(({ sessionId }) => sessionId)
}

/**
 * Moves the clocks of all devices and of the backend forward. The backend then permanently removes rows that were
 * deleted long ago. A device that hasn't synced since such a deletion can't learn of it by a normal sync.
 */
async function moveClocksForward(days: number, simulation: Simulation): Promise<void> {
  const { backend, participants, log } = simulation
  await Promise.all(participants.map(({ syncCycle }) => syncCycle)) // a sync cycle never lasts for days
  simulation.daysPassed += days
  const { daysPassed } = simulation
  backend.switches.clockOffsetSeconds = daysPassed * 86_400
  // The SQL below uses the real time, and not the simulated time. So subtract the simulated days from the time for
  // which deleted rows are kept.
  const remainingDays = TOMBSTONE_RETENTION_DAYS - daysPassed
  await backend.sql(`select orvale_collect_garbage(make_interval(days => ${remainingDays}))`)
  await backend.sql(`update gc_metadata set updated_at = now() + make_interval(days => ${daysPassed})`)
  for (const { device, clockOffsetMs } of participants) await device.setClock(daysPassed * 86_400_000 + clockOffsetMs)
  log(`${days} days pass`)
}

/** Starts a sync cycle without waiting for its end. Some cycles are killed after a random number of requests. */
function startSyncCycle(participant: Participant, { random, log }: Simulation): void {
  const maxRequests = random.nextBoolean(0.25) ? random.between(1, 90) : undefined
  const runCycle = async () => {
    try {
      const result = await participant.device.sync('normal', maxRequests)
      const outcome = result ? `${result.outcome} ${result.error ?? ''}` : `killed after ${maxRequests} requests`
      log(`${participant.name} ends a sync cycle: ${outcome}`)
    } catch {
      // The whole device was killed, and not only the sync cycle. So there is no result to log.
    }
    participant.syncCycle = null
  }
  participant.syncCycle = runCycle()
}

/** An action on a device, such as opening a day. Returns the details for the log. */
type Action = (participant: Participant, simulation: Simulation) => Promise<unknown>

/** All actions. The first number is the relative frequency of an action. */
const ACTIONS: [frequency: number, name: string, action: Action][] = [
  [14, 'opens a day', ({ device }, { random }) => device.open(random.pick(DAYS))],
  [30, 'writes', writeSentence],
  [7, 'removes text', removeAndRecordText],
  [4, 'adds an image', ({ device }, { createSentence }) => device.addImage(createSentence().replace('s', 'p'))],
  [16, 'saves', savePage],
  [4, 'finishes', finishDay],
  [3, 'reopens', ({ device }) => device.reopen()],
  [2, 'deletes a day', deleteAndRecordDay],
  [5, 'leaves the page', leavePage],
  [
    3,
    'analyses',
    ({ device }, { random, createSentence }) => device.analyse(random.pick(DAYS), createSentence(), random.next()),
  ],
  [3, 'links an image', ({ device }, { random }) => device.linkImage(random.next())],
  [
    4,
    'renames',
    ({ device }, { random, createSentence }) =>
      device.rename(random.pick(TABLES_WITH_NAMES), random.next(), createSentence()),
  ],
  [4, 'chats', ({ device }, { random, createSentence }) => device.writeChatMessage(random.next(), createSentence())],
  [2, 'deletes', ({ device }, { random }) => device.deleteFrom(random.pick(TABLES_WITH_NAMES), random.next())],
  [2, 'pins', ({ device }, { random }) => device.pin(random.pick(DAYS))],
  [1, 'sets a name', ({ device }, { createSentence }) => device.setName(createSentence())],
  [
    1,
    'writes a chapter',
    ({ device }, { chapterId, createSentence }) => device.writeChapter(chapterId, createSentence()),
  ],
  [2, 'is killed', killDevice],
]

/** Contains each action as often as its frequency says. */
const WEIGHTED_ACTIONS = ACTIONS.flatMap(([frequency, name, action]) =>
  Array.from({ length: frequency }, () => ({ name, action })),
)

async function doRandomAction(participant: Participant, simulation: Simulation): Promise<void> {
  const { random, seed, log } = simulation
  const { name, action } = random.pick(WEIGHTED_ACTIONS)
  const result = await action(participant, simulation).catch((error: Error) => {
    throw new Error(`Seed ${seed}: ${name}: ${error.message}`)
  })
  log(`${participant.name} ${name} ${result === undefined ? '' : JSON.stringify(result)}`)
}

async function writeSentence({ device, unsavedSentences }: Participant, { random, createSentence }: Simulation) {
  const sentence = createSentence()
  const isWritten = await device.addSentence(sentence, random.next(), random.nextBoolean(0.6))
  if (isWritten) unsavedSentences.add(sentence)
  return isWritten && sentence
}

async function removeAndRecordText({ device }: Participant, { random, removedSentences }: Simulation) {
  const sentences = await device.removeText(random.next(), random.nextBoolean(0.5))
  for (const sentence of sentences) removedSentences.add(sentence)
  return sentences
}

async function deleteAndRecordDay({ device }: Participant, { random, removedSentences }: Simulation) {
  const sentences = await device.deleteDay(random.pick(DAYS))
  for (const sentence of sentences) removedSentences.add(sentence)
  return sentences
}

async function savePage(participant: Participant, simulation: Simulation) {
  await participant.device.save()
  markAsSaved(participant, simulation)
}

async function leavePage(participant: Participant, simulation: Simulation) {
  await participant.device.leave()
  markAsSaved(participant, simulation)
}

function markAsSaved({ unsavedSentences }: Participant, { savedSentences }: Simulation): void {
  for (const sentence of unsavedSentences) savedSentences.add(sentence)
  unsavedSentences.clear()
}

async function finishDay({ device }: Participant, { finishedTexts }: Simulation) {
  const sentences = await device.finish()
  if (sentences) finishedTexts.add(sentences.join())
  return sentences
}

/**
 * Kills the device's process, perhaps in the middle of a save. Sentences may be lost if their save wasn't confirmed.
 */
async function killDevice({ device, unsavedSentences }: Participant, { random }: Simulation) {
  device.save().catch(() => {})
  await new Promise((resolve) => setTimeout(resolve, random.between(0, 6)))
  await device.killAndStart()
  unsavedSentences.clear()
}

async function connectAllDevices(simulation: Simulation): Promise<void> {
  for (const participant of simulation.participants) {
    await leavePage(participant, simulation)
    participant.isOnline = true
    await participant.syncCycle
  }
  updateBackendConnections(simulation)
  simulation.log('All devices are online')
}

/** Syncs all devices in turn, until no device has sent or received a change in a whole round. */
async function syncUntilStable({ participants, seed, log }: Simulation): Promise<void> {
  let lastReport = ''
  for (let round = 0; round < MAX_SYNC_ROUNDS; round++) {
    let isStable = true
    for (const { device } of participants) {
      const { hasChanges, report } = await syncOnce(device)
      if (hasChanges) isStable = false
      lastReport = report
      log(report)
    }
    if (isStable) return
  }
  throw new Error(`Seed ${seed}: the devices never stop exchanging changes: ${lastReport}`)
}

async function syncOnce(device: Device): Promise<{ hasChanges: boolean; report: string }> {
  await device.addMissingEmbeddings()
  const result = await device.sync()
  const unsynced = await device.countUnsynced()
  const pulled = result?.pullResults?.filter(
    ({ status, pulled, waiting }) => status !== 'success' || pulled + waiting > 0,
  )
  const pushed = result?.pushResults?.filter(({ status, pushed }) => status !== 'success' || pushed > 0)
  const changes = [...(pulled ?? []), ...(pushed ?? [])]
  return {
    hasChanges: result?.outcome !== 'success' || changes.length > 0 || Object.keys(unsynced).length > 0,
    report: JSON.stringify({ outcome: result?.outcome, error: result?.error, changes, unsynced }),
  }
}

/** Throws if the journals differ, or if an image is missing on a device. */
async function compareJournals({ participants, seed }: Simulation): Promise<void> {
  const [first, ...others] = participants as [Participant, ...Participant[]]
  for (const table of SYNCED_TABLES) {
    for (const other of others) {
      const difference = await compareTable(table, first, other)
      if (difference) throw new Error(`Seed ${seed}: ${table} differs. ${difference}`)
    }
  }
  for (const { name, device } of participants) {
    const missing = await device.listMissingImages()
    if (missing.length > 0) throw new Error(`Seed ${seed}: images are missing on ${name}: ${missing}`)
  }
}

/** Returns a description of the rows that only one of the devices has, or null if there are none. */
async function compareTable(table: SyncedTable, first: Participant, other: Participant): Promise<string | null> {
  const firstRows = await first.device.dump(table)
  const otherRows = await other.device.dump(table)
  const onlyFirst = firstRows.filter((row) => !otherRows.includes(row))
  const onlyOther = otherRows.filter((row) => !firstRows.includes(row))
  if (onlyFirst.length === 0 && onlyOther.length === 0) return null
  const list = (rows: string[]) => rows.map((row) => `\n   ${describeRow(row)}`).join('')
  return `Only on ${first.name}:${list(onlyFirst)}\n  only on ${other.name}:${list(onlyOther)}`
}

/** Shortens a row for an error message. Shows an entry with its sentences, and other rows with their first columns. */
function describeRow(row: string): string {
  const { id, entry_date, content, updated_at, is_finished } = JSON.parse(row)
  if (!entry_date) return row.slice(0, 300)
  return JSON.stringify({ id, entry_date, updated_at, is_finished, text: findSentenceIds(content).join() })
}

/**
 * Throws if a sentence was lost. Also throws if an entry is marked as finished, but no user has finished it with this
 * text. Returns how many sentences were written, how many came back after a user had removed them, and how many are
 * duplicated.
 */
async function checkSentences(simulation: Simulation) {
  const { participants, savedSentences, removedSentences } = simulation
  const rows = (await participants[0]?.device.sql('select * from entries where deleted_at is null')) ?? []
  const entries = rows.map(({ content, is_finished }) => {
    return { sentences: findSentenceIds(JSON.parse(String(content ?? '[]'))), isFinished: Boolean(is_finished) }
  })
  const sentences = entries.flatMap((entry) => entry.sentences)
  assertNothingIsLost(sentences, simulation)
  for (const entry of entries) if (entry.isFinished) assertWasFinished(entry.sentences, simulation)
  return {
    written: savedSentences.size,
    restored: sentences.filter((sentence) => removedSentences.has(sentence)).length,
    duplicated: sentences.length - new Set(sentences).size,
  }
}

function assertNothingIsLost(sentences: string[], { seed, savedSentences, removedSentences }: Simulation): void {
  const expected = [...savedSentences].filter((sentence) => !removedSentences.has(sentence))
  const lost = expected.filter((sentence) => !sentences.includes(sentence))
  if (lost.length > 0) throw new Error(`Seed ${seed}: lost ${lost}`)
}

function assertWasFinished(sentences: string[], { seed, finishedTexts }: Simulation): void {
  const text = sentences.join()
  if (!finishedTexts.has(text)) throw new Error(`Seed ${seed}: nobody has finished this text: ${text}`)
}
