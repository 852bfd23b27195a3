/** What a person's cloud computers are made of. Everybody begins with one that is empty. */
import { randomUUID } from 'node:crypto'
import { ENVIRONMENT_LIMITS as limits } from '#core/records/environments.ts'
import type { Person } from '#platform/account/people.ts'
import type { Seal } from '#platform/store/seal.ts'
import type { Store } from '#platform/store/store.ts'
import type { EnvironmentForm, Setup } from './form.ts'

export interface Variable {
  secret: boolean
  /** Counts its values. */
  version: number
  /**
   * Length of the plain value in UTF-8, kept so that the sum can be checked without opening any
   * seal.
   */
  bytes: number
  sealed: string
}

export interface Environment extends Setup {
  id: string
  owner: string
  name: string
  /**
   * Begins at 1 and rises with each change and when it is made the default; archiving leaves it.
   */
  revision: number
  is_default: 0 | 1
  archived: 0 | 1
  variables: Record<string, Variable>
  createdAt: string
  updatedAt: string
}

export type Environments = ReturnType<typeof createEnvironments>

type Row = Pick<Environment, 'id' | 'owner' | 'name' | 'revision' | 'is_default' | 'archived'> & { json: string }

const columns = 'id, owner, name, revision, is_default, archived, json'
const mostBytes = 256 * 1024
/**
 * Fills in whatever the stored JSON lacks, as after archiving. Such environments share these very
 * objects, so nobody may alter them in place.
 */
const empty = { repositories: [], script: '', variables: {} }

export function createEnvironments({ store, seal, now }: { store: Store; seal: Seal; now(): string }) {
  // What the JSON holds comes last and wins over the empty values.
  const read = ({ json, ...row }: Row): Environment => ({ ...row, ...empty, ...JSON.parse(json) })

  // The owner is part of the question, so somebody else's environment gives null just like one
  // that doesn't exist.
  function load(id: string, { id: owner }: Pick<Person, 'id'>) {
    const row = store.get<Row>(`select ${columns} from environments where id = ? and owner = ?`, id, owner)
    return row ? read(row) : null
  }

  type Fields = Setup & Pick<Environment, 'name' | 'variables'>

  function add(owner: Person, { name, ...fields }: Fields): Environment {
    const id = randomUUID()
    // Archived ones don't count here: whoever has archived all of theirs gets a new default with
    // the next one.
    const isFirst = !store.get('select 1 as some from environments where owner = ? and archived = 0', owner.id)
    const json = JSON.stringify({ ...fields, createdAt: now(), updatedAt: now() })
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
        // Archived ones do count here, unlike in `add`, so somebody who has archived everything
        // gets an empty list and not another Scratch.
        const isNew = !store.get('select 1 as some from environments where owner = ?', owner.id)
        if (isNew) add(owner, { name: 'Scratch', ...empty })
        return store
          .all<Row>(`select ${columns} from environments where owner = ? and archived = 0 order by n`, owner.id)
          .map(read)
      })
    },
    /** Also those that are archived. */
    allOf: ({ id }: Pick<Person, 'id'>): Environment[] =>
      store.all<Row>(`select ${columns} from environments where owner = ?`, id).map(read),
    /** Nobody has deleted it. */
    isThere: ({ id }: Pick<Environment, 'id'>) =>
      store.get('select 1 as some from environments where id = ? and archived = 0', id) !== undefined,
    // `except` leaves out the environment being changed, which may keep its own name.
    isNamed: ({ id }: Person, name: string, except = '') =>
      store.get(
        'select 1 as some from environments where owner = ? and name = ? and archived = 0 and id <> ?',
        ...[id, name, except],
      ) !== undefined,
    /** The variables as a form leaves them; in a word what is too much. */
    variablesAfter({ set, clear }: EnvironmentForm, before: Environment['variables'] = {}) {
      // Clearing comes before setting, so only what stays is counted against the limits.
      const kept = Object.entries(before).filter(([name]) => !clear.includes(name))
      const after = new Map(kept)
      for (const [name, { value, secret }] of set) {
        // A new name begins at 1, and one that had version 1 gets 2. A variable that was cleared
        // and is set again later begins at 1 once more.
        const version = (after.get(name)?.version ?? 0) + 1
        after.set(name, { secret, version, bytes: Buffer.byteLength(value), sealed: seal.seal(value) })
      }
      if (after.size > limits.variablesMax) return 'variables_too_many'
      const bytes = [...after.values()].reduce((sum, one) => sum + one.bytes, 0)
      return bytes > mostBytes ? 'variables_too_large' : Object.fromEntries(after)
    },
    /** What commands on its computers find in their environment. */
    valuesOf: ({ variables }: Environment): { name: string; value: string; secret: boolean }[] =>
      Object.entries(variables).map(([name, { secret, sealed }]) => ({ name, secret, value: seal.open(sealed) })),
    // Counts on from the revision passed in and compares it with nothing, so the caller must pass
    // the environment as it was just loaded. The JSON is replaced whole, which is why `createdAt`
    // is carried over.
    change({ id, owner, revision, createdAt }: Environment, { name, ...fields }: Fields) {
      const json = JSON.stringify({ ...fields, createdAt, updatedAt: now() })
      store.run('update environments set name = ?, revision = ?, json = ? where id = ?', name, revision + 1, json, id)
      return load(id, { id: owner })!
    },
    makeDefault({ id, owner, revision }: Environment) {
      // One statement sets the mark on this one and takes it from all others of the owner, so
      // there are never two defaults.
      store.run('update environments set is_default = (id = ?) where owner = ?', id, owner)
      store.run('update environments set revision = ? where id = ?', revision + 1, id)
      return load(id, { id: owner })!
    },
    /** Its name stays for what was done there. */
    archive({ id, owner, createdAt }: Environment) {
      // Only the dates remain: repositories, script and sealed variables go, and `read` puts empty
      // ones in their place.
      const json = JSON.stringify({ createdAt, updatedAt: now() })
      store.run('update environments set archived = 1, is_default = 0, json = ? where id = ?', json, id)
      return load(id, { id: owner })!
    },
  }
}
