import type { SynthesisRow } from '#db/records/chapters.ts'
import { fromStored, type Stored } from '#db/records/stored.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { db } from '../db/connection.ts'

export function getSynthesis({ kind, key }: SynthesisPeriod): SynthesisRow | null {
  const stored = db()
    .prepare<[string, string], Stored<SynthesisRow>>(`
      select * from syntheses where period_kind = ? and period_key = ? and deleted_at is null`)
    .get(kind, key)
  return stored ? fromStored(stored) : null
}
