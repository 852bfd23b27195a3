/** What tools have returned beside words. Items name it in their `artifacts`. */
import {
  anything,
  count,
  countOrNone,
  lenient,
  record,
  someWords,
  words,
  wordsOrNone,
  wordsOrNull,
} from '#core/records/open.ts'
import type { z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const MadeFile = record(() => ({
  /** The conversation that has changed it last, and what that is called. */
  thread_id: someWords,
  title: wordsOrNull,
  /** Where that worked. The path begins there. */
  folder: words,
  path: someWords,
  changed_at: words,
}))
export type MadeFile = z.infer<typeof MadeFile>

export const artifactLines = {
  /**
   * Documents, reports and the like that any conversation has made, the newest first. `search`: words of their names.
   * `kinds`: only these, with commas between them.
   */
  'GET /v1/artifacts': {
    query: { search: wordsOrNone, kinds: wordsOrNone, limit: countOrNone },
    /** `truncated`: there may be older ones. */
    answer: record(() => ({ artifacts: lenient(MadeFile), truncated: anything })),
  },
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
