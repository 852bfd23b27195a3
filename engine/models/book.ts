/** What all Engines know of each provider: its list of models, and how its last calls went. */
import { readKept } from '#engine/store/kept.ts'
import type { Store } from '#engine/store/store.ts'
import type { KeyOwner } from './keys.ts'
import type { KnownModel } from './facts.ts'

export interface Trouble {
  category: string
  message: string
}

export interface ProviderNotes {
  /** Its list was read once. This names what the list was made of. */
  listed: string | null
  /** What a person gets who chooses nothing. */
  recommended: string | null
  /** Nobody answered there the last time. */
  away: boolean
  /** Why the last call failed. */
  trouble: Trouble | null
}

interface Row {
  id: string
  address: string
  listed: string | null
  recommended: string | null
  away: number
  trouble: string | null
}

const nothing: ProviderNotes = { listed: null, recommended: null, away: false, trouble: null }

export type Book = ReturnType<typeof createBook>

/** What was noted of another address says nothing of this one. */
export function createBook(store: Pick<Store, 'read' | 'write'>) {
  const read = ({ listed, recommended, away, trouble }: Row): ProviderNotes => ({
    listed,
    recommended,
    away: away === 1,
    trouble: (trouble && readKept<Trouble>(trouble)) || null,
  })

  function notes(): (of: KeyOwner) => ProviderNotes {
    const rows = store.read((sql) =>
      sql.all<Row>('select id, address, listed, recommended, away, trouble from providers'),
    )
    const known = new Map(rows.map((row) => [row.id, row]))
    return ({ id, address }) => {
      const row = known.get(id)
      return row?.address === address ? read(row) : nothing
    }
  }

  const change = ({ id, address }: KeyOwner, columns: Record<string, string | number | null>) =>
    store.write((sql) => {
      const known = sql.get<{ address: string }>('select address from providers where id = ?', id)
      if (known?.address !== address) {
        sql.run('delete from providers where id = ?', id)
        sql.run('insert into providers (id, address) values (?, ?)', id, address)
      }
      const names = Object.keys(columns)
      sql.run(
        `update providers set ${names.map((name) => `${name} = ?`).join(', ')} where id = ?`,
        ...Object.values(columns),
        id,
      )
    })

  return {
    notes,
    models({ id, address }: KeyOwner): KnownModel[] | null {
      const row = store.read((sql) =>
        sql.get<{ models: string | null }>('select models from providers where id = ? and address = ?', id, address),
      )
      return (row?.models && readKept<KnownModel[]>(row.models)) || null
    },
    keepModels: (of: KeyOwner, models: readonly KnownModel[], more: { listed: string; recommended: string | null }) =>
      change(of, { models: JSON.stringify(models), ...more, away: 0 }),
    /** Writes nothing when that is known, or says nothing new: who was never there isn't missed. */
    async noteAway(of: KeyOwner, away: boolean) {
      const before = notes()(of)
      if (before.listed && before.away !== away) await change(of, { away: Number(away) })
    },
    async noteTrouble(of: KeyOwner, trouble: Trouble | null) {
      const before = notes()(of).trouble
      if (JSON.stringify(before) !== JSON.stringify(trouble)) {
        await change(of, { trouble: trouble && JSON.stringify(trouble) })
      }
    },
  }
}
