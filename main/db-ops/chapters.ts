import { createHash } from 'node:crypto'
import type { SynthesisRow } from '#db/records/chapters.ts'
import { fromStored, type Stored } from '#db/records/stored.ts'
import { SYNTHESIS_NAMESPACE } from '#services/crypto/constants.ts'
import { type SynthesisPeriod, synthesisPeriodJobKey } from '#shared/synthesis.ts'
import { db } from '../db/connection.ts'

/** The same on every device of the user: a name-based UUID (version 5). */
export function getSynthesisId(userId: string, period: SynthesisPeriod): string {
  const hash = createHash('sha1')
    .update(Buffer.from(SYNTHESIS_NAMESPACE.replaceAll('-', ''), 'hex'))
    .update(`${userId}:${synthesisPeriodJobKey(period)}`)
    .digest()
  hash[6] = (hash.readUInt8(6) & 0x0f) | 0x50
  hash[8] = (hash.readUInt8(8) & 0x3f) | 0x80
  return hash.toString('hex', 0, 16).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

export function getSynthesis({ kind, key }: SynthesisPeriod): SynthesisRow | null {
  const stored = db()
    .prepare<[string, string], Stored<SynthesisRow>>(`
      select * from syntheses where period_kind = ? and period_key = ? and deleted_at is null`)
    .get(kind, key)
  return stored ? fromStored(stored) : null
}
