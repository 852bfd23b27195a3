/** What tools have returned beside words. Items name it in their `artifacts`. */
import { anything, count, countOrNone, lenient, record, someWords, words, wordsOrNone } from '#core/records/open.ts'
import type { Lines } from './line.ts'

export const artifactLines = {
  'GET /v1/threads/{id}/turns/{turn}/artifacts': {
    answer: record(() => ({
      artifacts: lenient(record(() => ({ id: someWords, item_id: someWords, path: someWords }))),
    })),
  },
  /** A piece of one, exactly as long as asked for. */
  'GET /v1/threads/{id}/turns/{turn}/artifacts/{artifact}': {
    query: { revision: wordsOrNone, offset: countOrNone, limit: countOrNone },
    answer: record(() => ({
      artifact: record(() => ({ id: someWords, path: someWords })),
      content: words,
      encoding: words,
      revision: words,
      size: count,
      offset: count,
      bytes: count,
      /** More of it follows. */
      truncated: anything,
    })),
  },
} satisfies Lines
