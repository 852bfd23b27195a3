/** The life of one Engine of a folder: found or started, used, and lost or stopped. */
import type { Exit } from '#main/run/run.ts'
import { type AdoptedEngine, type AdoptionOrder, adoptEngine } from './adopt.ts'
import { engineChildEnv } from './childEnvironment.ts'
import type { Desk } from './desk.ts'
import { executableIdentity, realPathOf } from './executable.ts'
import { type HealthWatch, hungAfterMs, untilSilent, watchHealth } from './health.ts'
import { type LaunchedEngine, type StartedEngine, spawnReady } from './launch.ts'
import {
  claimStoreRecord,
  deleteOwnEngineRecord,
  engineRecordPath,
  engineStoreId,
  readEngineRecord,
  writeEngineRecord,
} from './records.ts'
import { engineRuntimeDir } from './runtimeFolder.ts'
import { EngineStoppedError, storeDamage } from './startFailure.ts'
import { stderrSuffix } from './stderrTail.ts'
import type { EngineConnection } from './view.ts'
import { sleep } from './wait.ts'

const detailLimit = 4608

/**
 * 'lost' means that another one should take its place, 'none' that none was left and nobody wants one. Throws when
 * there is none to be had.
 */
export async function serveEngine(folder: string, desk: Desk): Promise<'stopped' | 'lost' | 'none'> {
  const { held, needs, rest, set } = desk
  const place = preparePlace(folder, desk)
  const left = place && (await adoptEngine(place, needs))
  if (!left && !desk.wanted()) return 'none'
  const found = left ?? (await launch(folder, place, desk))
  const launched = 'program' in found ? found : null
  const identity = 'program' in found ? found.identity : await takeOver(found, place, desk)
  if (!identity) return 'lost'
  const { endpoint, token } = found
  held.endpoint = endpoint
  held.token = token

  const runtimeFolder = engineRuntimeDir(folder, held.env)
  held.launch = launchFacts(found, runtimeFolder, desk)
  if (launched) keepRecord(launched, folder, place, desk)
  set({
    state: 'ready',
    source: launched ? 'launched' : 'adopted',
    version: identity.version,
    commit: identity.commit,
    message: desk.readyMessage(),
  })
  if (launched && runtimeFolder) needs.services.scanUnreadableSessions(runtimeFolder)
  const damage = launched && storeDamage(launched.stderr.text(), needs)
  if (damage) needs.services.tellPerson(damage)

  const watch: HealthWatch = {
    clock: needs.clock,
    probes: desk.probes,
    rest,
    stopped: () => desk.stopping.aborted,
    silent: () => set({ state: 'reconnecting', message: null }),
    answers: () => desk.view().state === 'reconnecting' && set({ state: 'ready', message: desk.readyMessage() }),
    hear: set,
  }
  if (launched) return untilExit(launched, watch, desk)
  return held.ownedPid === null ? untilSilent(found, watch) : untilOwnedStops(held.ownedPid, found, watch, desk)
}

/** Where the folder's record lies, and who we are to the Engine that it may name. */
function preparePlace(folder: string, { held, needs, stopping }: Desk): AdoptionOrder | null {
  const { userData, services, secrets } = needs
  held.env = engineChildEnv(needs)
  held.browserRecovery = false
  held.launch = null
  const store = engineStoreId(folder, held.env)
  const path = store && engineRecordPath(userData, store, folder)
  const storeRecord = path ? claimStoreRecord(userData, store!, folder, path) : null
  const known = [path ? readEngineRecord(path) : null, storeRecord].find((record) => record?.store === store)
  held.browserIdentity = services.loadBrowserIdentity(path ?? folder, known?.browserOwner ?? null)
  if (!path) return null
  return {
    path,
    store: store!,
    folder,
    storeRecord,
    stopped: stopping,
    holds(left) {
      if (left) secrets.registerSecret(left.token)
      held.ownedPid = left?.pid ?? null
      held.record = left && { path, token: left.token }
    },
  }
}

async function launch(folder: string, place: AdoptionOrder | null, desk: Desk) {
  const { held, needs, stopping } = desk
  // Whatever this run had taken over before is gone by now.
  held.ownedPid = null
  const result = await spawnReady(
    {
      folder,
      environment: {
        ...held.env,
        RIDAVUZ_BROWSER_OWNER_PUBLIC_KEY: held.browserIdentity?.publicKey,
        // Killed before the record is written, we leave an Engine that nobody can find. By this it notices, and ends.
        ...(place && { RIDAVUZ_NOTED_BY: `${process.pid} ${place.path}` }),
      },
      stopped: stopping,
      holds(started) {
        held.program = started?.program ?? null
        // Written before the Engine can do anything, so that a host killed now leaves none that can't be found.
        if (started) keepRecord(started, folder, place, desk)
        else desk.forgetOwnRecord()
      },
      adopt: async () => place && adoptEngine({ ...place, storeRecord: null }, needs),
    },
    needs,
  )
  return 'adopted' in result ? result.adopted : result
}

/** A failed write is no reason to do without the Engine. */
function keepRecord(started: StartedEngine, folder: string, place: AdoptionOrder | null, { held, needs }: Desk) {
  const { program, token, endpoint, executable, port } = started
  if (!place || program.pid === null) return
  try {
    writeEngineRecord(place.path, {
      endpoint: endpoint.href,
      token,
      pid: program.pid,
      workspace: folder,
      store: place.store,
      executable,
      port,
      browserOwner: held.browserIdentity?.saved,
      computerKey: held.env.RIDAVUZ_CU_BRIDGE_TOKEN,
      owner: process.pid,
    })
    held.record = { path: place.path, token }
  } catch (error) {
    needs.services.logError('engine record', error)
  }
}

/** Makes sure of an Engine that was found running. Null when it has gone meanwhile. */
async function takeOver({ endpoint, token, owned }: AdoptedEngine, place: AdoptionOrder | null, desk: Desk) {
  const { held, needs, probes, stopping } = desk
  held.ownedPid = owned?.pid ?? null
  held.record = owned && place ? { path: place.path, token } : null
  needs.secrets.registerSecret(token)
  // One that this run must stop has just proved itself. Asked again, it may be busy, and that is no reason to lose it.
  const ask = () => (stopping.aborted ? null : probes.checkEngineHandshake(endpoint, token).catch(() => null))
  const identity = owned?.identity ?? (await ask())
  const answer = owned ? 'accepted' : identity ? await probes.probeEngineToken(endpoint, token) : 'unavailable'
  if (stopping.aborted) {
    held.ownedPid = null
    if (owned) await needs.processes.stopProcess(owned.pid)
    desk.forgetOwnRecord()
    throw new EngineStoppedError('Stopped while taking an Engine over')
  }
  if (answer === 'rejected') {
    if (place) deleteOwnEngineRecord(place.path, token)
    throw new Error(needs.texts.hostTranslate('engine.ridavuz_rejected_the_connection_http'))
  }
  if (answer === 'unavailable') return null
  const record = place && readEngineRecord(place.path)
  if (record?.computerKey) needs.services.acceptComputerUseKey(record.computerKey)
  const mine = held.browserIdentity?.saved
  if (mine && record?.browserOwner !== mine) desk.browserNeedsRestart()
  return identity
}

function launchFacts(found: LaunchedEngine | AdoptedEngine, dataDir: string | null, { held }: Desk) {
  const [executable, pid] =
    'program' in found
      ? [found.executable, found.program.pid]
      : [realPathOf(found.owned?.executable ?? ''), held.ownedPid]
  const same = executable && executableIdentity(executable)
  return executable && same && pid !== null && dataDir !== null
    ? { executable, same, dataDir, pid, env: { ...held.env } }
    : null
}

/** An Engine that this run started. */
async function untilExit(engine: LaunchedEngine, watch: HealthWatch, desk: Desk): Promise<'stopped' | 'lost'> {
  const { held, needs, rest, stopping } = desk
  const { program, startup, stderr } = engine
  const { clock, services, processes } = needs
  const off = program.onExit(rest.wakeUp)
  let note = ''
  const end = await watchHealth(
    engine,
    watch,
    () => program.exit !== null,
    (text) => {
      note = text
    },
  )
  off()
  if (end === 'stopped' || stopping.aborted) return 'stopped'
  const running = `${Math.round((clock.elapsed() - engine.startedAt) / 1000)} s`
  if (end === 'hung') {
    const listener = startup.stdoutListenerMs === null ? 'not observed' : `${startup.stdoutListenerMs} ms`
    services.reportProblem(
      'engine',
      'Engine not responding',
      `no answer for ${hungAfterMs / 1000} s after running ${running}; stopped to start again; ` +
        `pid ${program.pid ?? 'unknown'}; first Runtime info ${startup.firstInfoMs} ms after spawn; ` +
        `stdout listener ${listener}; ${note}${stderrSuffix(stderr)}`,
      detailLimit,
    )
    await processes.killEngineChild(program)
  } else {
    // Its last words may still be on their way.
    await Promise.race([program.closed, sleep(clock, 500)])
    const how = describeExit(program.exit)
    services.reportProblem(
      'engine',
      'Engine stopped',
      `${how} after running ${running}${stderrSuffix(stderr)}`,
      detailLimit,
    )
  }
  if (stopping.aborted) return 'stopped'
  // What the Engine had started must not work on without it.
  processes.killProcessGroupNow(program.pid)
  held.program = null
  return lose(engine.token, desk)
}

const describeExit = (exit: Exit | null) =>
  exit?.code != null ? `exit status ${exit.code}` : `signal ${exit?.signal ?? 'unknown'}`

/** An Engine that an earlier run started and this one took over. */
async function untilOwnedStops(pid: number, engine: EngineConnection, watch: HealthWatch, desk: Desk) {
  const { held, needs, stopping } = desk
  const { services, processes } = needs
  const end = await watchHealth(engine, watch, () => !processes.isProcessAlive(pid))
  if (end === 'stopped' || stopping.aborted) return 'stopped'
  if (end === 'hung') {
    const detail = `no answer for ${hungAfterMs / 1000} s from the Engine kept from the last run; stopped to start again`
    services.reportProblem('engine', 'Engine not responding', detail, detailLimit)
    await processes.stopProcess(pid)
  } else {
    const detail = 'the Engine kept from the last run stopped; its exit status is not known to this run'
    services.reportProblem('engine', 'Engine stopped', detail, detailLimit)
  }
  if (stopping.aborted) return 'stopped'
  held.ownedPid = null
  return lose(engine.token, desk)
}

function lose(token: string, { needs, forgetOwnRecord }: Desk) {
  forgetOwnRecord()
  needs.secrets.forgetSecret(token)
  return 'lost' as const
}
