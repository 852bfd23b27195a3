/** The files that all conversations have made for people to read, found by what each call has changed. */
import { setImmediate } from 'node:timers/promises'
import type { MadeFile } from '#core/engine/artifacts.ts'
import { artifactKindForPath } from '#core/files/artifactKinds.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { titleOf } from '#engine/threads/threads.ts'

interface Changed {
  n: number
  thread: string
  folder: string
  ended: number
  path: string
  change: string
}

/** Looked through at once: nothing else happens in this Engine meanwhile. */
const slice = 2000
/** Whoever has unpacked or copied something shouldn't fill the list with it. A search finds the others too. */
const mostOfCall = 20

/** Those of the calls from `first` on, up to `end`. What git ignores is nobody's work; what is taken back has changed again. */
const changedBetween = (sql: Sql, first: number, end: number) =>
  sql
    .all<Changed>(
      `select c.n as n, c.thread as thread, c.folder as folder, c.ended as ended,
         f.value ->> 'path' as path, f.value ->> 'change' as change
       from changes c, json_each(
         iif(json_valid(c.json), c.json, '{}'),
         iif(json_valid(c.json), iif(json_type(c.json, '$.left') is null, '$.files', '$.left'), '$')
       ) f
       where c.n >= ? and c.n < ? and c.ended is not null and f.value ->> 'ignored' is null
       order by c.n desc`,
      first,
      end,
    )
    .filter(({ path }) => artifactKindForPath(path))

interface Wanted {
  search: string
  /** None: all of them. */
  kinds: ReadonlySet<string>
  limit: number
  signal: AbortSignal
}

export async function listMade(store: Store, { search, kinds, limit, signal }: Wanted): Promise<MadeFile[]> {
  const words = search.toLowerCase().split(/\s+/).filter(Boolean)
  const seen = new Set<string>()
  const made: MadeFile[] = []
  let end = store.read((sql) => sql.get<{ n: number }>('select ifnull(max(n), 0) as n from changes')!.n) + 1
  for (; end > 1 && made.length < limit && !signal.aborted; end -= slice) {
    const titles = new Map<string, string | null>()
    store.read((sql) => {
      const listed = new Map<number, number>()
      for (const { n, thread, folder, ended, path, change } of changedBetween(sql, end - slice, end)) {
        const place = `${folder}\0${path}`
        // What stands there now is what the last call has left.
        if (made.length >= limit || seen.has(place)) continue
        seen.add(place)
        const count = listed.get(n) ?? 0
        const isWanted = kinds.size === 0 || kinds.has(artifactKindForPath(path)!)
        if (change === 'deleted' || !isWanted || (words.length === 0 && count === mostOfCall)) continue
        if (!titles.has(thread)) titles.set(thread, titleOf(sql, thread))
        const title = titles.get(thread)!
        const text = `${path} ${title}`.toLowerCase()
        if (!words.every((word) => text.includes(word))) continue
        listed.set(n, count + 1)
        made.push({ thread_id: thread, title, folder, path, changed_at: new Date(ended).toISOString() })
      }
    })
    await setImmediate()
  }
  return made
}
