/** Engines that a killed run left working in folders that no window shows now. */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { endForeignEngine, isAbandoned } from './adopt.ts'
import { engineChildEnv } from './childEnvironment.ts'
import { isMissingFolder } from './folders.ts'
import type { EngineNeeds } from './needs.ts'
import { engineRecordPath, engineStoreId, readEngineRecord } from './records.ts'

/**
 * Answers the folders whose Engine can be taken over. One that can't, because its folder is gone or its conversations
 * lie elsewhere by now, is ended, and one that ended by itself forgotten. `lookedAfter` are the folders that have a
 * supervisor: their records are its own business.
 */
export async function findLeftEngines(lookedAfter: readonly string[], needs: EngineNeeds): Promise<string[]> {
  const { userData } = needs
  const environment = engineChildEnv(needs)
  const pathOf = (folder: string) => {
    const store = engineStoreId(folder, environment)
    return store && engineRecordPath(userData, store, folder)
  }
  const known = new Set(lookedAfter.map(pathOf))
  const found: string[] = []
  for (const path of recordsIn(join(userData, 'engines'))) {
    const record = known.has(path) ? null : readEngineRecord(path)
    if (!record || !isAbandoned(record, needs)) continue
    const { workspace, pid } = record
    const usable = pathOf(workspace) === path && !isMissingFolder(workspace) && needs.processes.isProcessAlive(pid)
    if (usable) found.push(workspace)
    else await endForeignEngine(path, record, needs)
  }
  return found
}

function recordsIn(folder: string) {
  try {
    const names = readdirSync(folder).filter((name) => /^engine-[0-9a-f]{32}\.json$/.test(name))
    return names.map((name) => join(folder, name))
  } catch {
    return []
  }
}
