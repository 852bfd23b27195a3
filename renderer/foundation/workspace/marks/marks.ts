/**
 * Marks on folders in which something is under way that must happen only once. All windows have the same ones, in the page
 * database, and they outlive a page that is lost. Whoever acts by a mark holds its lock and looks at the database itself.
 */
import { createSignal, type Off } from '#core/signal.ts'
import { changeRecords, onRecordsChanged } from '#renderer/foundation/kept/records.ts'

const changedHere = createSignal<[keys: readonly string[]]>()

/** Hears which records were changed, in any window. */
export function onMarksChanged(heard: (keys: readonly string[]) => void): Off {
  const offs = [changedHere.on(heard), onRecordsChanged(heard)]
  return () => {
    for (const off of offs) off()
  }
}

/**
 * Writes what `next` makes of the mark as it is at that moment; null takes it away, undefined leaves it as it is. Answers
 * whether there was something to write, and it is on the disk.
 */
export async function changeMark(key: string, next: (there: unknown) => unknown): Promise<boolean> {
  let isWanted = false
  const isWritten = await changeRecords([key], ([there]) => {
    const mark = next(there)
    isWanted = mark !== undefined
    return [isWanted ? mark : there]
  })
  if (isWanted && isWritten) changedHere.tell([key])
  return isWanted && isWritten
}

export type Held<Value> = { held: true; value: Value } | { held: false }

/** Runs under the mark's lock, if no other window has it. Nobody waits for it. */
export async function holdMark<Value>(key: string, run: () => Promise<Value>): Promise<Held<Value>> {
  return navigator.locks.request(`ridavuz.${key}`, { ifAvailable: true }, async (lock): Promise<Held<Value>> => {
    return lock ? { held: true, value: await run() } : { held: false }
  })
}
