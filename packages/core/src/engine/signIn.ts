/** Connecting a provider by signing in to it in the browser. Ours offers that for none yet. */
import { record, someWords, words, wordsOrNone, wordsOrNull } from '#core/records/open.ts'
import type { Lines } from './line.ts'

export const signInLines = {
  'POST /v1/providers/{kind}/connect': {
    answer: record(() => ({ attemptId: someWords, authorizeUrl: wordsOrNull })),
  },
  'GET /v1/providers/{kind}/connect/{attempt}': {
    /** 'waiting', 'connected', or the word for how it has failed. */
    answer: record(() => ({ status: words, reason: wordsOrNone })),
  },
  /** Says 'connected' when the person was quicker than whoever gave up. */
  'DELETE /v1/providers/{kind}/connect/{attempt}': { answer: record(() => ({ status: wordsOrNone })) },
} satisfies Lines
