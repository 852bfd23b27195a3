/** The terminals in which the agent's commands run. The person can watch them, and type there too. */
import { count, listOfWords, record, someWords, words } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

const exitCode = z.int().nullable()

export const terminalLines = {
  /** Those of all conversations in which something runs: it would end with the Engine. */
  'GET /v1/terminals/running': {
    answer: record(() => ({
      terminals: z.array(record(() => ({ terminal_id: someWords, name: words, folders: listOfWords }))),
    })),
  },
  'GET /v1/threads/{id}/terminals': {
    answer: record(() => ({
      thread_id: words,
      workspace: someWords,
      /** Another one after a restart of the Engine. */
      instance: someWords,
      terminals: z.array(
        record(() => ({ terminal_id: someWords, name: words, running: z.boolean(), exit_code: exitCode })),
      ),
    })),
  },
  'GET /v1/threads/{id}/terminals/{terminal}/output': {
    /** `cursor` counts bytes. From 0 comes all that is kept: at once, or in pieces of `max_bytes`. */
    query: { cursor: count, max_bytes: count, format: z.literal('base64') },
    answer: record(() => ({
      terminal_id: words,
      offset: count,
      next_cursor: count,
      /** What came before `offset` is gone. */
      gap: z.boolean(),
      encoding: z.literal('base64'),
      data: words,
      running: z.boolean(),
      exit_code: exitCode,
    })),
  },
  'POST /v1/threads/{id}/terminals/{terminal}/input': {
    body: late(() => z.object({ data: words, encoding: z.literal('text') })),
    answer: record(() => ({ terminal_id: words, written: count })),
  },
  'POST /v1/threads/{id}/terminals/{terminal}/resize': {
    body: late(() => z.object({ rows: count, cols: count })),
    answer: record(() => ({ terminal_id: words, rows: count, cols: count })),
  },
  /** What it has shown isn't shown again. */
  'POST /v1/threads/{id}/terminals/{terminal}/clear': {
    answer: record(() => ({ terminal_id: words })),
  },
  'POST /v1/threads/{id}/terminals/{terminal}/kill': {
    answer: record(() => ({ terminal_id: words, killed: z.boolean() })),
  },
} satisfies Lines
