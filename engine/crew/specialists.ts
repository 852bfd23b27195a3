/**
 * The specialists beside the Vuzez itself: one crew for all folders. Each has a conversation where it is at home, one for
 * each folder.
 */
import { z } from '#core/schema.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'

export interface Specialist {
  id: string
  name: string
  purpose: string
  color: string
  /** Whose model it thinks with, or which agent program does its work. Null: as the person has it set. */
  model: string | null
  model_provider_id: string | null
  external_agent_id: string | null
  permission_posture: string | null
  /** Of those that it sends out itself. */
  child_posture: string | null
}

/** Pages take a crew only whole, and none of it if one value is longer than these. */
const short = (most: number) => z.string().trim().max(most)
const orNone = (most: number) => short(most).nullable()
const posture = z.enum(['ask', 'accept_edits', 'auto_review', 'full_access']).nullable()

export const longestInstructions = 16_000

const fields = z.object({
  name: short(60).min(1),
  purpose: short(160),
  color: z.string().regex(/^[a-z]{1,32}$/),
  model: orNone(160),
  model_provider_id: orNone(120),
  external_agent_id: orNone(120),
  permission_posture: posture,
  child_posture: posture,
  soul: z.string().max(longestInstructions).nullable(),
  home_thread_id: orNone(256),
})

/** What callers change of one; the other fields stay as they are. */
export const Changes = fields.partial()
export type Changes = z.infer<typeof Changes>

export const Newcomer = Changes.extend({
  id: z
    .string()
    .regex(/^[a-z0-9][a-z0-9_-]{0,63}$/)
    .refine((id) => id !== 'default', 'That is the Vuzez itself'),
  name: fields.shape.name,
})

const read = ({ id, json }: { id: string; json: string }): Specialist[] => {
  const kept = readKept<Specialist>(json)
  return kept ? [{ ...kept, id }] : []
}

export const listSpecialists = (sql: Sql): Specialist[] =>
  sql.all<{ id: string; json: string }>('select id, json from ossels order by n').flatMap(read)

export const loadSpecialist = (sql: Sql, id: string): Specialist | null =>
  sql.all<{ id: string; json: string }>('select id, json from ossels where id = ?', id).flatMap(read)[0] ?? null

export const saveSpecialist = (sql: Sql, specialist: Specialist) =>
  sql.run(
    'insert into ossels (id, json) values (?, ?) on conflict (id) do update set json = excluded.json',
    specialist.id,
    JSON.stringify(specialist),
  )

/** Its conversations stay, as conversations like any other. */
export function removeSpecialist(sql: Sql, id: string) {
  sql.run('delete from ossels where id = ?', id)
  sql.run('delete from homes where ossel = ?', id)
}

/** The conversation in which it is at home where this folder is open. */
export const homeIn = (sql: Sql, folder: string, id: string): string | null =>
  sql.get<{ thread: string }>('select thread from homes where ossel = ? and folder = ?', id, folder)?.thread ?? null

export const homesOf = (sql: Sql, id: string): string[] =>
  sql.all<{ thread: string }>('select distinct thread from homes where ossel = ?', id).map(({ thread }) => thread)

export function setHome(sql: Sql, folder: string, id: string, thread: string | null) {
  sql.run('delete from homes where ossel = ? and folder = ?', id, folder)
  if (thread !== null) sql.run('insert into homes (ossel, folder, thread) values (?, ?, ?)', id, folder, thread)
}
