/**
 * Conversations that move between this computer and the cloud. While one is on its way nobody can say anything in it, and
 * once it lives elsewhere no list here has it.
 */
import type { Sql } from '#engine/store/sql.ts'

export interface Move {
  thread: string
  /** Of the move, for whoever helps with it. */
  id: string
  /** 'out' and 'in': on its way there, or here. 'away': it lives there. 'home': it was there, and is back. */
  kind: 'out' | 'away' | 'in' | 'home'
  json: string
}

export const loadMove = (sql: Sql, thread: string): Move | null =>
  sql.get<Move>('select thread, id, kind, json from moves where thread = ?', thread) ?? null

/** Nobody may go on with it here, for now or for good. */
export const isBound = (sql: Sql, thread: string): boolean => (loadMove(sql, thread)?.kind ?? 'home') !== 'home'

/** As far as this computer knows, there is no such conversation. */
export const isElsewhere = (sql: Sql, thread: string): boolean => {
  const kind = loadMove(sql, thread)?.kind
  return kind === 'away' || kind === 'in'
}
