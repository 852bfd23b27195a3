/** What an Engine is busy with, asked before anything ends it. */
import { Automation, Trigger } from '#core/engine/automations.ts'
import { read } from '#core/records/open.ts'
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
  // A question that fails counts as no answer, so callers need not catch anything.
  const reply = await createAsk(send, clock)(new URL(path, connection.endpoint), question).catch(() => null)
  const body = reply?.body as Record<string, unknown> | undefined
  // With the name `jobs`, both `[a]` and `{ jobs: [a] }` give `[a]`. An empty list is an answer
  // and stays apart from null.
  const list = Array.isArray(body) ? body : body?.[name]
  return Array.isArray(list) ? list : null
}

/** What will begin by itself, and in which folder. */
export async function readSchedule(
  connection: EngineConnection | null,
  needs: Pick<EngineNeeds, 'send' | 'clock'>,
): Promise<{ id: string; folder: string | null }[]> {
  // Asked side by side, so the two limits of 2000 ms don't add up.
  const [routines, messages] = await Promise.all([
    readEngineList(connection, '/v1/automations', 'automations', needs),
    readEngineList(connection, '/v1/triggers?limit=100', 'triggers', needs),
  ])
  // A list that couldn't be read counts as empty here; the caller can't tell that from a schedule
  // with nothing in it.
  return [
    ...(routines ?? []).flatMap((entry) => {
      // An entry that doesn't read as a record is dropped without spoiling the others. Of several
      // folders the first one counts.
      const routine = read(Automation, entry)
      return routine?.status === 'active' ? [{ id: routine.id, folder: routine.cwds[0] ?? null }] : []
    }),
    ...(messages ?? []).flatMap((entry) => {
      const message = read(Trigger, entry)
      return message?.status === 'pending' ? [{ id: message.trigger_id, folder: message.workspace ?? null }] : []
    }),
  ]
}
