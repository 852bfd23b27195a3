import type { IncomingHttpHeaders } from 'node:http'
import { type Answer, fields, text } from '#engine/http/route.ts'
import type { Sql } from '#engine/store/sql.ts'

export type Deed =
  'create' | 'copy' | 'delete' | 'turn' | 'aside' | 'steer' | 'interrupt' | 'revoke' | 'schedule' | 'recycle'

/** The key under which a caller repeats a request that it got no answer to. */
export function keyOf({ headers, body }: { headers: IncomingHttpHeaders; body: unknown }): string | null {
  const key = text(fields(body).operation_key) ?? text(headers['idempotency-key'])
  return key && key.length <= 256 ? key : null
}

/** Does it once for each key; a repeat gets the first answer. A refusal is not kept, since it may not hold any more. */
export function once<Body>(
  sql: Sql,
  deed: Deed,
  key: string | null,
  thread: string,
  act: () => Answer<Body>,
): Answer<Body> {
  const known = key && findOperation(sql, deed, key)
  if (known) return known.answer as Answer<Body>
  const answer = act()
  if (key && answer.status < 300) {
    sql.run(
      'insert into operations (key, thread, answer) values (?, ?, ?)',
      `${deed} ${key}`,
      thread,
      JSON.stringify(answer),
    )
  }
  return answer
}

export function findOperation(sql: Sql, deed: Deed, key: string): { thread: string; answer: Answer } | null {
  const row = sql.get<{ thread: string; answer: string }>(
    'select thread, answer from operations where key = ?',
    `${deed} ${key}`,
  )
  return row ? { thread: row.thread, answer: JSON.parse(row.answer) } : null
}
