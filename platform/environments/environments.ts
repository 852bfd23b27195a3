/** What a person's cloud computers are made of. Everybody begins with one that is empty. */
import { randomUUID } from 'node:crypto'
import type { Person } from '#platform/account/people.ts'
import type { Store } from '#platform/store/store.ts'

export interface Environment {
  id: string
  owner: string
  name: string
  revision: number
  is_default: 0 | 1
  archived: 0 | 1
  repositories: { repo: string; branch: string | null }[]
  createdAt: string
  updatedAt: string
}

export type Environments = ReturnType<typeof createEnvironments>

type Row = Omit<Environment, 'repositories' | 'createdAt' | 'updatedAt'> & { json: string }

const columns = 'id, owner, name, revision, is_default, archived, json'

export function createEnvironments({ store, now }: { store: Store; now(): string }) {
  const read = ({ json, ...row }: Row): Environment => ({ ...row, ...JSON.parse(json) })

  function load(id: string, { id: owner }: Pick<Person, 'id'>) {
    const row = store.get<Row>(`select ${columns} from environments where id = ? and owner = ?`, id, owner)
    return row ? read(row) : null
  }

  function add(owner: Person, { name, repositories }: Pick<Environment, 'name' | 'repositories'>): Environment {
    const id = randomUUID()
    const isFirst = !store.get('select 1 as some from environments where owner = ? and archived = 0', owner.id)
    const json = JSON.stringify({ repositories, createdAt: now(), updatedAt: now() })
    store.run(
      'insert into environments (id, owner, name, revision, is_default, json) values (?, ?, ?, 1, ?, ?)',
      ...[id, owner.id, name, Number(isFirst), json],
    )
    return load(id, owner)!
  }

  return {
    load,
    add,
    of(owner: Person): Environment[] {
      return store.write(() => {
        const isNew = !store.get('select 1 as some from environments where owner = ?', owner.id)
        if (isNew) add(owner, { name: 'Scratch', repositories: [] })
        return store
          .all<Row>(`select ${columns} from environments where owner = ? and archived = 0 order by n`, owner.id)
          .map(read)
      })
    },
    isNamed: ({ id }: Person, name: string, except = '') =>
      store.get(
        'select 1 as some from environments where owner = ? and name = ? and archived = 0 and id <> ?',
        ...[id, name, except],
      ) !== undefined,
    change({ id, owner, revision, createdAt }: Environment, fields: Pick<Environment, 'name' | 'repositories'>) {
      const { name, repositories } = fields
      const json = JSON.stringify({ repositories, createdAt, updatedAt: now() })
      store.run('update environments set name = ?, revision = ?, json = ? where id = ?', name, revision + 1, json, id)
      return load(id, { id: owner })!
    },
    makeDefault({ id, owner, revision }: Environment) {
      store.run('update environments set is_default = (id = ?) where owner = ?', id, owner)
      store.run('update environments set revision = ? where id = ?', revision + 1, id)
      return load(id, { id: owner })!
    },
    archive({ id, owner }: Environment) {
      store.run('update environments set archived = 1, is_default = 0 where id = ?', id)
      return load(id, { id: owner })!
    },
  }
}
