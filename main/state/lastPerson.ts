/**
 * Who was signed in when that was last known, through restarts too. While nobody can say who the person is (their Engine
 * starts, a window goes to another folder), pages go on with this one, or they would put away what was written.
 */
import { join } from 'node:path'
import { AccountPerson } from '#core/records/hostState.ts'
import { readKeyFile, removeFile, writePrivateFile } from '#main/files/files.ts'

export type LastPerson = ReturnType<typeof createLastPerson>

export function createLastPerson(userData: string) {
  const path = join(userData, 'account', 'person.json')
  /** Undefined until the file was read. */
  let person: AccountPerson | null | undefined

  function read() {
    if (person === undefined) person = readPerson(path)
    return person
  }

  return {
    get: read,
    set(next: AccountPerson | null) {
      if (JSON.stringify(next) === JSON.stringify(read())) return
      person = next
      if (next === null) return removeFile(path)
      try {
        writePrivateFile(path, `${JSON.stringify(next)}\n`)
      } catch {
        // It holds for this run. An older person in the file would be a wrong one.
        removeFile(path)
      }
    },
  }
}

function readPerson(path: string) {
  try {
    return AccountPerson.safeParse(JSON.parse(readKeyFile(path) ?? 'null')).data ?? null
  } catch {
    return null
  }
}
