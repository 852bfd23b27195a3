/**
 * An Engine works on when the host that started it is killed. The next run takes it over, with the work it is doing,
 * when everything about it proves right; otherwise it ends it, so that none is left without anybody to look after it.
 */
import { removeFile } from '#main/files/files.ts'
import { isOurEngineProcess, isRecordedEngine } from './executable.ts'
import { sameFolder } from './folders.ts'
import { createEngineProbes, loopbackEngineUrl } from './handshake.ts'
import type { EngineNeeds } from './needs.ts'
import { type EngineRecord, readEngineRecord, writeEngineRecord } from './records.ts'

export interface AdoptedEngine {
  endpoint: URL
  token: string
  /** The process, when this run must stop it from now on; null when it is another run's. */
  owned: { pid: number; executable: string } | null
}

export interface AdoptionPlace {
  /** The folder's record. */
  path: string
  store: string
  folder: string
  /** What stands in when the folder has no record. */
  storeRecord: EngineRecord | null
}

export async function adoptEngine(
  { path, store, folder, storeRecord }: AdoptionPlace,
  needs: EngineNeeds,
  stopped?: AbortSignal,
): Promise<AdoptedEngine | null> {
  const { processes, environment, build, services } = needs
  const probes = createEngineProbes(needs, stopped)
  const passes = (endpoint: URL, token: string) =>
    probes.checkEngineHandshake(endpoint, token).then(
      () => true,
      () => false,
    )
  const proves = async (endpoint: URL, token: string) =>
    (await passes(endpoint, token)) && (await probes.probeEngineToken(endpoint, token)) === 'accepted'
  const isAbandoned = ({ owner, pid }: EngineRecord) =>
    // A record of this very run is gone when its Engine is; one that names our number is an earlier run's.
    owner !== 0 && pid > 1 && (owner === process.pid || !processes.isProcessAlive(owner))

  const record = readEngineRecord(path)
  if (!record) {
    if (storeRecord?.store !== store || !sameFolder(storeRecord.workspace, folder)) return null
    const endpoint = loopbackEngineUrl(storeRecord.endpoint)
    if (!endpoint) return null
    if (isAbandoned(storeRecord) && !(await isOurEngineProcess(storeRecord, processes, environment, build))) return null
    return (await proves(endpoint, storeRecord.token)) ? { endpoint, token: storeRecord.token, owned: null } : null
  }
  if (record.store !== store) return null

  const { pid, token, executable } = record
  const endpoint = loopbackEngineUrl(record.endpoint)
  // Whatever else listens at its address by now must not get its token.
  const runs = endpoint !== null && (await isRecordedEngine(record, processes, build))
  const abandoned = isAbandoned(record)
  const end = async () => {
    if (runs && abandoned) await processes.stopProcess(pid)
    removeFile(path)
    return null
  }

  if (runs && abandoned && (await proves(endpoint, token))) {
    const ours =
      sameFolder(record.workspace, folder) && (await isOurEngineProcess(record, processes, environment, build))
    if (!ours || !executable) {
      services.noteProblem(
        'Engine left running',
        'the last run ended without stopping an Engine for another folder or program; stopped it',
      )
      return end()
    }
    try {
      writeEngineRecord(path, { ...record, owner: process.pid })
    } catch (error) {
      services.logError('engine record', error)
      return { endpoint, token, owned: null }
    }
    services.noteProblem(
      'Engine kept',
      'the last run ended without stopping its Engine; its process, token and health checked out, so this run kept it',
    )
    return { endpoint, token, owned: { pid, executable } }
  }
  if (!sameFolder(record.workspace, folder)) return null
  return runs && (await passes(endpoint, token)) ? { endpoint, token, owned: null } : end()
}
