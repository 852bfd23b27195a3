/** What an Engine is busy with, asked before anything ends it. */
import { discard, readBodyLimited } from './answer.ts'
import type { EngineNeeds } from './needs.ts'
import type { EngineConnection } from './view.ts'

/** A list, bare or under its name; null when there is no usable answer. */
export async function readEngineList(
  connection: EngineConnection | null,
  path: string,
  name: string,
  { fetch, clock }: Pick<EngineNeeds, 'fetch' | 'clock'>,
): Promise<unknown[] | null> {
  if (!connection) return null
  const late = new AbortController()
  const cancel = clock.after(2000, () => late.abort())
  try {
    const answer = await fetch(new URL(path, connection.endpoint), {
      headers: { authorization: `Bearer ${connection.token}`, accept: 'application/json' },
      redirect: 'error',
      signal: late.signal,
    })
    if (!answer.ok) {
      await discard(answer)
      return null
    }
    const body = JSON.parse(await readBodyLimited(answer, 32 * 1024 * 1024))
    const list = Array.isArray(body) ? body : body?.[name]
    return Array.isArray(list) ? list : null
  } catch {
    return null
  } finally {
    cancel()
  }
}
