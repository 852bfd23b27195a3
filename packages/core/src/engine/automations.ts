/** What the agent does by itself at certain times. */
import { listUnder, record, wordsOrNone } from '#core/records/open.ts'
import type { Lines } from './line.ts'

export const automationLines = {
  'GET /v1/automations': {
    /** Each may name the conversation in which it works. */
    answer: listUnder(
      'automations',
      record(() => ({ destination_thread_id: wordsOrNone })),
    ),
  },
} satisfies Lines
