/** Who has an account. Anybody gets one by saying their name: this platform knows no passwords. */
import type { Store } from '#platform/store/store.ts'

/** What the agent may do without asking, as Engines call it. */
export const rights = ['ask', 'accept_edits', 'full_access'] as const
export type Rights = (typeof rights)[number]

export interface Person {
  id: string
  name: string
  email: string
  /** Only until it is founded. */
  org?: string
  preferences: { productTelemetryEnabled: boolean }
  /** In their cloud conversations. */
  rights?: Rights
  deletion?: { status: 'scheduled' | 'canceled'; hardDeleteAt?: string }
}

export type People = ReturnType<typeof createPeople>

export const rightsOf = (person: Person | null): Rights => person?.rights ?? 'ask'

/** As it can stand in an address: "Zürich West" is "zurich-west". Empty when nothing of it can. */
export const plainName = (name: string): string =>
  name
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 40)

const someone = (id: string, name: string, org?: string): Person => ({
  id,
  name,
  email: `${id}@ridavuz.test`,
  ...(org && { org }),
  preferences: { productTelemetryEnabled: true },
})

export function createPeople(store: Store) {
  const read = (row: { json: string } | undefined) => (row ? (JSON.parse(row.json) as Person) : null)

  function save(person: Person) {
    const called = person.name.toLowerCase()
    store.run(
      'insert into people (id, called, email, json) values (?, ?, ?, ?) on conflict (id) do update set json = excluded.json',
      ...[person.id, called, person.email, JSON.stringify(person)],
    )
  }

  const find = (id: string) => read(store.get('select json from people where id = ?', id))

  store.write(() => {
    if (store.get('select 1 as some from people limit 1')) return
    save(someone('mira', 'Mira Okafor', 'Harbour Works'))
    save(someone('jonas', 'Jonas Lindqvist'))
    save(someone('yuki', 'Yuki Tanabe', 'Harbour Works'))
  })

  return {
    save,
    find,
    all: () => store.all<{ json: string }>('select json from people order by rowid').map((row) => read(row)!),
    /** The person of that name; somebody new when nobody has it. */
    named(name: string): Person {
      return store.write(() => {
        const known = read(store.get('select json from people where called = ?', name.toLowerCase()))
        if (known) return known
        const plain = plainName(name)
        let id = plain || 'person'
        for (let more = 2; find(id); more++) id = `${plain || 'person'}-${more}`
        const made = someone(id, name)
        save(made)
        return made
      })
    },
  }
}
