/**
 * Who was signed in when that was last known, through restarts too. While nobody can say who the person is (their Engine
 * starts, a window goes to another folder), pages go on with this one, or they would put away what was written.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { AccountPerson } from '#core/records/hostState.ts'
import { accountProfile } from '#main/account/platform.ts'
import { readKeyFile, removeFile, writePrivateFile } from '#main/files/files.ts'
import type { Environment } from '#main/run/run.ts'

export type LastPerson = ReturnType<typeof createLastPerson>

export interface LastPersonNeeds {
  userData: string
  environment: Environment
}

export function createLastPerson({ userData, environment }: LastPersonNeeds) {
  const path = join(userData, 'account', fileName(environment))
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

/** Engines keep an account for each profile and platform: who is unknown in one may be signed in at another. */
function fileName(environment: Environment) {
  const other = [accountProfile(environment), environment.RIDAVUZ_PLATFORM_URL?.trim() ?? ''].join('\n')
  if (other === 'default\n') return 'person.json'
  return `person-${createHash('sha256').update(other).digest('hex').slice(0, 16)}.json`
}

function readPerson(path: string) {
  try {
    return AccountPerson.safeParse(JSON.parse(readKeyFile(path) ?? 'null')).data ?? null
  } catch {
    return null
  }
}
