/*
 * Accepts an object whose `reflectionId` is a GUID, and rejects extra keys.
 */
import { z } from 'zod'

export const reflectionContextMenuSchema = z.strictObject({ reflectionId: z.guid() })
