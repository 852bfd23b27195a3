/**
 * An Engine works on when the host that started it is killed. The next run takes it over, with the work it is doing,
 * when everything about it proves right; otherwise it ends it, so that none is left without anybody to look after it.
 */
import { isOurEngineProcess, isRecordedEngine } from './executable.ts'
import { sameFolder } from './folders.ts'
import { createEngineProbes, type EngineIdentity, EngineHandshakeError, loopbackEngineUrl } from './handshake.ts'
import { hungAfterMs, isHung } from './health.ts'
import type { EngineNeeds } from './needs.ts'
import { deleteOwnEngineRecord, type EngineRecord, readEngineRecord, writeEngineRecord } from './records.ts'
import type { EngineConnection } from './view.ts'
import { sleep } from './wait.ts'

export interface AdoptedEngine {
  endpoint: URL
  token: string
  /** The process, when this run must stop it from now on; null when it is another run's. */
  owned: { pid: number; executable: string; identity: EngineIdentity } | null
}

export interface AdoptionOrder {
  /** The folder's record. */
  path: string
  store: string
  folder: string
  /** What stands in when the folder has no record. */
  storeRecord: EngineRecord | null
  stopped?: AbortSignal
  /** Told of the Engine that is being taken over: who calls it off must end it. Null when it was given up and ended. */
  holds?(left: { pid: number; token: string } | null): void
}

/** Whether the run that must stop the recorded Engine has ended without doing so. */
export const isAbandoned = ({ owner, pid }: EngineRecord, { processes }: Pick<EngineNeeds, 'processes'>) =>
  // A record of this very run is gone when its Engine is; one that names our number is an earlier run's.
  owner !== 0 && pid > 1 && (owner === process.pid || !processes.isProcessAlive(owner))

export async function adoptEngine(order: AdoptionOrder, needs: EngineNeeds): Promise<AdoptedEngine | null> {
  const { path, store, folder, storeRecord, stopped } = order
  const { processes, environment, build } = needs
  const probes = createEngineProbes(needs, stopped)
  const passes = (endpoint: URL, token: string) =>
    probes.checkEngineHandshake(endpoint, token).then(
      () => true,
      () => false,
    )

  const record = readEngineRecord(path)
  if (!record) {
    if (storeRecord?.store !== store || !sameFolder(storeRecord.workspace, folder)) return null
    const { token } = storeRecord
    const endpoint = loopbackEngineUrl(storeRecord.endpoint)
    if (!endpoint) return null
    const abandoned = isAbandoned(storeRecord, needs)
    if (abandoned && !(await isOurEngineProcess(storeRecord, processes, environment, build))) return null
    const proves = (await passes(endpoint, token)) && (await probes.probeEngineToken(endpoint, token)) === 'accepted'
    return proves ? { endpoint, token, owned: null } : null
  }
  if (record.store !== store) return null
  if (isAbandoned(record, needs)) return takeOver(record, order, needs)
  if (!sameFolder(record.workspace, folder)) return null

  const { token } = record
  const endpoint = loopbackEngineUrl(record.endpoint)
  // Whatever else listens at its address by now must not get its token.
  const runs = endpoint !== null && (await isRecordedEngine(record, processes, build))
  if (runs && (await passes(endpoint, token))) return { endpoint, token, owned: null }
  deleteOwnEngineRecord(path, token)
  return null
}

async function takeOver(record: EngineRecord, order: AdoptionOrder, needs: EngineNeeds): Promise<AdoptedEngine | null> {
  const { path, folder, stopped, holds } = order
  const { processes, environment, build, services } = needs
  const { pid, token, executable } = record
  const endpoint = loopbackEngineUrl(record.endpoint)
  const ours =
    endpoint !== null &&
    executable !== undefined &&
    sameFolder(record.workspace, folder) &&
    (await isOurEngineProcess(record, processes, environment, build))
  if (!ours) {
    await endForeignEngine(path, record, needs)
    return null
  }
  if (stopped?.aborted) {
    await end(path, record, needs)
    return null
  }

  holds?.({ pid, token })
  const answer = await untilItAnswers({ endpoint, token }, pid, needs, stopped)
  if (stopped?.aborted) return null
  if (typeof answer === 'string') {
    if (answer === 'refused') await endForeignEngine(path, record, needs)
    else if ((await end(path, record, needs)) && answer === 'silent') {
      const detail = `no answer for ${hungAfterMs / 1000} s from the Engine that the last run left; stopped to start again`
      services.reportProblem('engine', 'Engine not responding', detail, 4608)
    }
    holds?.(null)
    return null
  }
  try {
    writeEngineRecord(path, { ...record, owner: process.pid })
  } catch (error) {
    services.logError('engine record', error)
    holds?.(null)
    return { endpoint, token, owned: null }
  }
  services.noteProblem(
    'Engine kept',
    'the last run ended without stopping its Engine; its process, token and health checked out, so this run kept it',
  )
  return { endpoint, token, owned: { pid, executable, identity: answer } }
}

/** It may be too busy to answer at once, so its silence is forgiven for as long as that of any running Engine. */
async function untilItAnswers(
  { endpoint, token }: EngineConnection,
  pid: number,
  needs: EngineNeeds,
  stopped?: AbortSignal,
): Promise<EngineIdentity | 'silent' | 'refused' | 'gone'> {
  const { clock, processes } = needs
  const probes = createEngineProbes(needs, stopped)
  let misses = 0
  let firstMiss = 0
  for (;;) {
    try {
      const identity = await probes.checkEngineHandshake(endpoint, token, { limitMs: 2000 })
      const answer = await probes.probeEngineToken(endpoint, token)
      if (answer !== 'unavailable') return answer === 'accepted' ? identity : 'refused'
    } catch (error) {
      if (error instanceof EngineHandshakeError) return 'refused'
    }
    if (!processes.isProcessAlive(pid)) return 'gone'
    if (++misses === 1) firstMiss = clock.elapsed()
    if (stopped?.aborted || isHung(misses, clock.elapsed() - firstMiss)) return 'silent'
    await sleep(clock, 250, stopped)
  }
}

/** Ends an Engine that the last run left and that this one can't use. */
export async function endForeignEngine(path: string, record: EngineRecord, needs: EngineNeeds) {
  if (!(await end(path, record, needs))) return
  needs.services.noteProblem(
    'Engine left running',
    'the last run ended without stopping an Engine for another folder or program; stopped it',
  )
}

/** Forgets a recorded Engine and ends it. False when its process has gone, or its number is another one's by now. */
async function end(path: string, record: EngineRecord, needs: EngineNeeds) {
  const { processes, build } = needs
  const runs = await isRecordedEngine(record, processes, build)
  // Where the system doesn't tell what a process is, only the Engine itself can.
  const isIt = runs === 'unknown' ? await answersAsRecorded(record, needs) : runs
  if (isIt) await processes.stopProcess(record.pid)
  deleteOwnEngineRecord(path, record.token)
  return isIt
}

async function answersAsRecorded({ endpoint, token }: EngineRecord, needs: EngineNeeds) {
  const url = loopbackEngineUrl(endpoint)
  return url !== null && (await createEngineProbes(needs).probeEngineToken(url, token)) === 'accepted'
}
