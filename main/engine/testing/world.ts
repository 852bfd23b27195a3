/** What a supervisor needs, for tests: real processes with stand-ins, or a world in which nothing moves by itself. */
import { mkdirSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import { createTestClock } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import type { Exit, Program } from '#main/run/run.ts'
import { createRedaction } from '#main/secrets/redaction.ts'
import { createHostTexts } from '#main/texts/texts.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { type EngineNeeds, noEngineServices, systemEngineNeeds } from '#main/engine/needs.ts'
import type { Sent } from '#main/engine/letter.ts'
import { sendByFetch } from '#main/engine/send.ts'
import { engineRecordPath, engineStoreId, writeEngineRecord } from '#main/engine/records.ts'

/** Problems that were reported, with all that was said about them. */
export interface Told {
  kind: string
  detail: string
}

/** Real processes and time, files in a folder of their own. */
export function createRealWorld(executable: string, more: Partial<EngineNeeds> = {}) {
  const root = temporaryFolder()
  const [userData, home, folder] = ['data', 'home', 'project'].map((name) => join(root, name)) as [
    string,
    string,
    string,
  ]
  for (const path of [userData, home, folder]) mkdirSync(path)
  const told: Told[] = []
  const secrets = createRedaction({ homeFolders: [home] })
  const needs = systemEngineNeeds({
    userData,
    build: { packaged: false, resources: null },
    secrets,
    texts: createHostTexts({ userData, localeFolder: root, languages: () => ['en'] }),
    environment: { PATH: process.env.PATH, HOME: home, RIDAVUZ_ENGINE_BIN: executable },
    services: {
      ...noEngineServices,
      // All three calls end in one list, in the order they happen, so a test can compare `told` as
      // a whole; an error becomes text first.
      noteProblem: (kind, detail) => told.push({ kind, detail }),
      reportProblem: (_, kind, detail) => told.push({ kind, detail }),
      logError: (kind, error) => told.push({ kind, detail: String(error) }),
    },
    ...more,
  })
  return { needs, folder, home, userData, told, secrets }
}

/** No process has ever had this number. */
export const deadOwner = { owner: 2 ** 22 + 1 }

/**
 * A Program whose words and end come from the test: `says` reaches the listeners for error output,
 * `ends` settles its exit.
 */
export interface FakeProgram extends Program {
  /** Writes a line as an error. */
  says(line: string): void
  ends(exit: Partial<Exit>): void
}

/** Time stands still and programs do what the test says. */
export function createStillWorld() {
  const clock = createTestClock()
  const programs: FakeProgram[] = []
  // Tests change these fields while the world runs. They are read anew at each request, so a
  // change holds from the next one on.
  const world = {
    /** Nothing answers. */
    silent: false,
    /** Questions are taken, and that's all. */
    hung: false,
    running: 0,
    jobs: [] as object[],
    terminals: [] as object[],
    automations: [] as object[],
    triggers: [] as object[],
    asked: 0,
    info: {} as Record<string, unknown>,
  }

  // Gets the path without its query, so `/v1/triggers?limit=100` is answered as `/v1/triggers`. A
  // path that isn't named here gets an empty list.
  const answer = (path: string, url: URL) => {
    if (path === '/v1/threads/running') return Array(world.running).fill({})
    if (path === '/v1/jobs') return { jobs: world.jobs }
    if (path === '/v1/terminals/running') return { terminals: world.terminals }
    if (path === '/v1/automations') return world.automations
    if (path === '/v1/triggers') return world.triggers
    if (path !== '/v1/runtime/info') return []
    const capabilities = { threads: true, turns: true, event_replay: true, turn_operation_idempotency: true }
    // `world.info` comes last and so replaces what is said before it: with `{ port: 1 }` the
    // Engine claims another port than the one it was asked at.
    return {
      ...{ service: 'ridavuz-runtime-api', runtime_api_version: '1.0', ridavuz_version: '0.10.5', auth_required: true },
      ...{ bind_host: url.hostname, port: Number(url.port), capabilities },
      ...world.info,
    }
  }
  // The executable must be a file that exists, because its real path is taken below.
  // `startProgram` doesn't run it; it makes a fake.
  const real = createRealWorld('/bin/true', {
    clock,
    // `real` is still being made here. This works because the name is looked up when a letter is
    // sent, not now.
    send: (letter): Sent => sendByFetch(real.needs.fetch)(letter),
    async fetch(input, options) {
      const url = input as URL
      // Counted before silence and hanging, so attempts that get no answer count too.
      if (url.pathname === '/v1/runtime/info') world.asked++
      if (world.silent) throw new Error('silent')
      // Never completes by itself: it rejects when the caller gives up through its signal.
      if (world.hung) await new Promise((_, end) => options?.signal?.addEventListener('abort', end))
      return Response.json(answer(url.pathname, url))
    },
    startProgram() {
      // Numbers count up from 900000 and those of left Engines from 800000, so the two kinds stay
      // apart.
      const program = createFakeProgram(900_000 + programs.length)
      programs.push(program)
      return program
    },
  })
  const ended = async (program: Program) => (program as FakeProgram).ends({ signal: 'SIGTERM' })
  const { processes, environment } = real.needs
  const executable = realpathSync(environment.RIDAVUZ_ENGINE_BIN!)
  /** Processes of Engines that a killed host left working. */
  const left = new Set<number>()
  // Replaced after the needs are made, since the real functions still answer for numbers that
  // aren't in `left`.
  real.needs.processes = {
    ...processes,
    isProcessAlive: (pid) => left.has(pid) || processes.isProcessAlive(pid),
    readProcessCommandLine: async (pid, path) =>
      left.has(pid) ? { exe: null, argv: [executable, 'app-server'] } : processes.readProcessCommandLine(pid, path),
    stopProcess: async (pid) => void left.delete(pid!),
    killEngineChild: ended,
    // Nothing is killed here: a made-up number could belong to a real process of this machine.
    killProcessGroupNow: () => {},
    killNow: () => {},
  }

  return {
    ...real,
    clock,
    world,
    programs,
    left,
    /** An Engine that works on in a folder although its host was killed. */
    leave(folder: string, pid = 800_000 + left.size) {
      left.add(pid)
      const store = engineStoreId(folder, environment)!
      const path = engineRecordPath(real.userData, store, folder)
      // The port follows from the number: 800000 gives 1000 and 800001 gives 1001, so neighbours
      // have addresses of their own.
      const endpoint = `http://127.0.0.1:${(pid % 10_000) + 1000}/`
      writeEngineRecord(path, {
        ...deadOwner,
        endpoint,
        token: `left ${pid}`,
        pid,
        workspace: folder,
        store,
        executable,
      })
      return path
    },
    /** Moves time on in small steps; whatever waits for the machine itself gets its turn in each. */
    async elapse(ms: number, step = 50) {
      // With 100 ms and steps of 50 the clock moves twice, and five turns of the event loop come
      // before, between and after. With 0 ms there are just the turns.
      for (let gone = 0; gone <= ms; gone += step) {
        for (let turn = 0; turn < 5; turn++) await new Promise((next) => setImmediate(next))
        if (gone < ms) await clock.advance(Math.min(step, ms - gone))
      }
    },
  }
}

function createFakeProgram(pid: number): FakeProgram {
  const exited = createSignal<[Exit]>()
  let exit: Exit | null = null
  let close = () => {}
  const closed = new Promise<void>((done) => (close = done))
  const never = createSignal<never>().on
  const errors = createSignal<[Uint8Array]>()
  return {
    pid,
    failure: null,
    get exit() {
      return exit
    },
    onOutput: never,
    onErrorOutput: errors.on,
    says: (line) => errors.tell(Buffer.from(`${line}\n`)),
    onFailed: never,
    onExit: exited.on,
    closed,
    // Being killed changes nothing; the program works on until the test calls `ends`.
    kill() {},
    ends(how) {
      // A program ends once: a second call neither changes the exit nor tells it again.
      if (exit) return
      // Set before the listeners are told, so one that reads `exit` finds it. What the test leaves
      // out stays null.
      exit = { code: null, signal: null, ...how }
      exited.tell(exit)
      close()
    },
  }
}
