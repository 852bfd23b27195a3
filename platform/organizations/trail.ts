/**
 * All that was done in an organization. Each entry seals the one before it, and the organization keeps the last seal: an
 * entry that was changed, taken out or added by somebody else doesn't fit any more.
 */
import { createHash, randomUUID } from 'node:crypto'
import { isRecord, parseJson } from '#core/records/open.ts'
import type { Store } from '#platform/store/store.ts'

export interface Deed {
  action: string
  targetType?: string
  targetId?: string
  metadata?: Record<string, unknown>
}

interface Row {
  seq: number
  json: string
  seal: string
}

interface Last {
  entries: number
  seal: string
}

export type Trail = ReturnType<typeof createTrail>

const sealOf = (before: string, json: string) => createHash('sha256').update(`${before}\n${json}`).digest('hex')

const atOnce = 1000

export function createTrail({ store, now }: { store: Store; now(): string }) {
  const last = (organization: string) =>
    store.get<Last>('select entries, seal from organizations where id = ?', organization) ?? { entries: 0, seal: '' }

  return {
    /** Answers as the pages read it: what was done stands in the log. */
    add(organization: string, actorUserId: string, { action, ...about }: Deed) {
      const { entries, seal: before } = last(organization)
      const seq = entries + 1
      const id = randomUUID()
      const json = JSON.stringify({
        ...{ id, actorUserId, action: `organization.${action}`, targetType: '', targetId: '', metadata: null },
        ...{ ...about, createdAt: now() },
      })
      const seal = sealOf(before, json)
      store.run('insert into organization_trail values (?, ?, ?, ?)', organization, seq, json, seal)
      store.run('update organizations set entries = ?, seal = ? where id = ?', seq, seal, organization)
      return { audit: { id, seq } }
    },
    /** The newest first, from before `cursor` on. */
    page(organization: string, cursor: number, limit: number) {
      const rows = store.all<Row>(
        'select seq, json from organization_trail where organization = ? and seq < ? order by seq desc limit ?',
        ...[organization, cursor, limit + 1],
      )
      const shown = rows.slice(0, limit)
      return {
        // One that somebody has broken can't be shown. The check finds it.
        events: shown.map(({ json }) => parseJson(json)).filter(isRecord),
        nextCursor: rows.length > limit ? String(shown.at(-1)!.seq) : null,
      }
    },
    verify(organization: string) {
      const { entries, seal: end } = last(organization)
      let [checked, seal] = [0, '']
      for (;;) {
        const rows = store.all<Row>(
          'select seq, json, seal from organization_trail where organization = ? and seq > ? order by seq limit ?',
          ...[organization, checked, atOnce],
        )
        for (const row of rows) {
          seal = sealOf(seal, row.json)
          checked += 1
          if (row.seq !== checked || row.seal !== seal) return { ok: false, checked, firstBadId: idOf(row.json) }
        }
        if (rows.length < atOnce) return { ok: checked === entries && seal === end, checked, firstBadId: null }
      }
    },
  }
}

/** What was changed may be no JSON any more. */
const idOf = (json: string) => /"id":"([\w-]+)"/.exec(json)?.[1] ?? null
