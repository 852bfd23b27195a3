/** The computer that the agent works on. Its screen comes as a stream, which the host opens. */
import { record } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const computerLines = {
  /** `available` while there is something to see: whoever asks doesn't turn it on. */
  'GET /v1/computer': { answer: record(() => ({ display: record(() => ({ available: z.boolean() })) })) },
} satisfies Lines
