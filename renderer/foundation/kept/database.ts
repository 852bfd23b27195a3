/**
 * The database of the pages, one for all windows: records by their key, "family:" and then whose they are. What a change
 * answers for is in the browser's hands and survives the end of this page.
 */
import { createSignal, type Off } from '#core/signal.ts'

export interface KeptRecord {
  key: string
  value: unknown
}

export type PageDatabase = ReturnType<typeof createDatabase>

const store = 'records'

/** All keys that begin so. */
const startingWith = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

export function createDatabase(name: string) {
  let opening: Promise<IDBDatabase> | null = null
  const changed = createSignal<[keys: readonly string[]]>()
  const lost = createSignal()
  const windows = new BroadcastChannel(`ridavuz:${name}`)
  windows.onmessage = ({ data }) => changed.tell(data)

  /** One attempt for all who ask. The next one after a failure tries again. */
  function open(): Promise<IDBDatabase> {
    const forget = () => {
      opening = null
    }
    opening ??= new Promise<IDBDatabase>((opened, failed) => {
      const request = indexedDB.open(name, 1)
      request.onupgradeneeded = (event: IDBVersionChangeEvent & { dataLoss?: string }) => {
        request.result.createObjectStore(store)
        if (event.dataLoss === 'total') lost.tell()
      }
      request.onerror = () => failed(request.error)
      request.onblocked = () => failed(new Error('Another version is open'))
      request.onsuccess = () => {
        const database = request.result
        database.onclose = forget
        database.onversionchange = () => {
          forget()
          database.close()
        }
        opened(database)
      }
    }).catch((error) => {
      forget()
      throw error
    })
    return opening
  }

  /** Completes with what `work` gave to `answer`, when all of it is written. Rejects when nothing of it is. */
  async function transact<Answer>(
    mode: IDBTransactionMode,
    work: (records: IDBObjectStore, answer: (value: Answer) => void) => void,
  ): Promise<Answer | undefined> {
    const database = await open()
    return new Promise((done, failed) => {
      let answer: Answer | undefined
      const transaction = database.transaction(store, mode)
      transaction.oncomplete = () => done(answer)
      transaction.onabort = () => failed(transaction.error ?? new Error('Not written'))
      work(transaction.objectStore(store), (value) => {
        answer = value
      })
    })
  }

  /** Runs `then` with the answer; an error in it takes everything back, as one of the database does. */
  function after<Value>(request: IDBRequest<Value>, then: (value: Value) => void) {
    request.onsuccess = () => {
      try {
        then(request.result)
      } catch (error) {
        console.warn('[ridavuz] a record could not be written', error)
        request.transaction?.abort()
      }
    }
  }

  const put = (records: IDBObjectStore, key: string, value: unknown) =>
    value === null || value === undefined ? records.delete(key) : records.put(value, key)

  /** All records of the range, in the order of their keys. */
  function collect(records: IDBObjectStore, prefix: string, then: (found: KeptRecord[]) => void) {
    const range = startingWith(prefix)
    after(records.getAllKeys(range), (keys) => {
      after(records.getAll(range), (values) => {
        then(keys.flatMap((key, at) => (typeof key === 'string' ? { key, value: values[at] } : [])))
      })
    })
  }

  type Change = (records: IDBObjectStore, touched: (keys: string[]) => void) => void

  /** Carries a change out and tells the other windows. Null when it could not be. */
  async function change(work: Change): Promise<string[] | null> {
    try {
      const keys = (await transact<string[]>('readwrite', work)) ?? []
      if (keys.length > 0) windows.postMessage(keys)
      return keys
    } catch {
      return null
    }
  }

  /** The same for a change of which this window hears as well. */
  async function changeForAll(work: Change): Promise<boolean> {
    const keys = await change(work)
    if (keys?.length) changed.tell(keys)
    return keys !== null
  }

  async function read<Answer>(work: Parameters<typeof transact<Answer>>[1]): Promise<Answer | undefined> {
    await open().catch(() => {
      throw new Error('Draft storage unavailable')
    })
    return transact('readonly', work).catch((cause) => {
      throw new Error('Draft storage read failed', { cause })
    })
  }

  return {
    /** Hears which records were changed, in any window; but not by `changeRecords` in this one. */
    onChanged: (listener: (keys: readonly string[]) => void): Off => changed.on(listener),
    /** Hears that the browser has found the database damaged, and put an empty one in its place. */
    onLost: lost.on,

    /** Undefined when there is none. */
    readRecord: (key: string): Promise<unknown> =>
      read((records, answer) => after(records.get(key), (value) => answer(value))),

    readRecordsWithPrefix: async (prefix: string): Promise<KeptRecord[]> =>
      (await read<KeptRecord[]>((records, answer) => collect(records, prefix, answer))) ?? [],

    /** Null deletes. */
    writeRecord: (key: string, value: unknown): Promise<boolean> =>
      changeForAll((records, touched) => {
        put(records, key, value)
        records.transaction.commit()
        touched([key])
      }),

    /** Writes what `next` makes of the records as they are at that moment: all or none, and no other window comes between. */
    changeRecords: async (keys: readonly string[], next: (values: unknown[]) => unknown[]): Promise<boolean> =>
      (await change((records, touched) => {
        const values: unknown[] = []
        for (const key of keys) {
          after(records.get(key), (value) => {
            if (values.push(value) < keys.length) return
            const changed = next(values)
            const others = keys.filter((_, at) => changed[at] !== values[at])
            if (others.length === 0) return
            for (const key of others) put(records, key, changed[keys.indexOf(key)])
            records.transaction.commit()
            touched(others)
          })
        }
      })) !== null,

    /**
     * Gives all records that begin with `from` keys that begin with `to`, and the value that `map` makes of the old one
     * and of what lies under the new key already. Where it makes nothing, the record stays.
     */
    moveRecordsWithPrefix: (
      from: string,
      to: string,
      map: (value: unknown, key: string, there: unknown) => unknown,
    ): Promise<boolean> =>
      changeForAll((records, touched) =>
        collect(records, from, (found) => {
          const keys: string[] = []
          for (const { key: old, value } of found) {
            const key = to + old.slice(from.length)
            after(records.get(key), (there) => {
              const moved = map(value, key, there)
              if (moved === null || moved === undefined) return
              records.delete(old)
              records.put(moved, key)
              keys.push(old, key)
              touched(keys)
            })
          }
        }),
      ),

    deleteRecordsWithPrefix: (...prefixes: string[]): Promise<boolean> =>
      changeForAll((records, touched) => {
        const keys: string[] = []
        for (const prefix of prefixes) {
          after(records.getAllKeys(startingWith(prefix)), (found) => {
            keys.push(...found.map(String))
            records.delete(startingWith(prefix))
            touched(keys)
          })
        }
      }),
  }
}
