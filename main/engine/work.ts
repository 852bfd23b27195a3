/** What an Engine is busy with, asked before anything ends it. */
import { createAsk } from './ask.ts'
import type { EngineNeeds } from './needs.ts'
import type { EngineConnection } from './view.ts'

/** A list, bare or under its name; null when there is no usable answer. */
export async function readEngineList(
  connection: EngineConnection | null,
  path: string,
  name: string,
  { send, clock }: Pick<EngineNeeds, 'send' | 'clock'>,
): Promise<unknown[] | null> {
  if (!connection) return null
  const question = {
    headers: { authorization: `Bearer ${connection.token}` },
    limitMs: 2000,
    mostBytes: 32 * 1024 * 1024,
  }
  const reply = await createAsk(send, clock)(new URL(path, connection.endpoint), question).catch(() => null)
  const body = reply?.body as Record<string, unknown> | undefined
  const list = Array.isArray(body) ? body : body?.[name]
  return Array.isArray(list) ? list : null
}
