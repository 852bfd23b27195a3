/**
 * Starts an Engine for a folder and waits until it has proved to be one, or explains why it didn't start. A start
 * leaves no process behind but the one that it answers.
 */
import { createServer } from 'node:net'
import type { Clock } from '#core/clock.ts'
import type { Environment, Program } from '#main/run/run.ts'
import { engineChildEnv } from './childEnvironment.ts'
import { executableIdentity, locateEngineExecutable, realPathOf } from './executable.ts'
import {
  createEngineProbes,
  describeFailure,
  type EngineIdentity,
  EngineHandshakeError,
  loopbackEngineUrl,
} from './handshake.ts'
import type { EngineNeeds } from './needs.ts'
import { EngineStoppedError, isMending, settingsFileError } from './startFailure.ts'
import { StderrTail, stderrSuffix } from './stderrTail.ts'
import { sleep } from './wait.ts'

export interface LaunchOrder {
  folder: string
  environment?: Environment
  /** Calls the start off; it ends with `EngineStoppedError`. */
  stopped?: AbortSignal
  /** Told of each process as soon as it runs, and with null when it was given up. */
  holds?(started: StartedEngine | null): void
  /** Looks for an Engine that somebody else started for this folder meanwhile. */
  adopt?(): Promise<unknown>
}

export interface StartupTiming {
  /** From the start to the first valid line that names its address; null when there was none. */
  stdoutListenerMs: number | null
  /** From the start to the first handshake that passed. */
  firstInfoMs: number
}

export interface StartedEngine {
  endpoint: URL
  token: string
  /** The real path of its program. */
  executable: string
  /** Where it was told to listen; `endpoint` is where it does. */
  port: number
  program: Program
}

export interface LaunchedEngine extends StartedEngine {
  identity: EngineIdentity
  startup: StartupTiming
  /** When it first passed the handshake. */
  startedAt: number
  stderr: StderrTail
}

const attempts = 3
const patienceMs = 12_000
const mendingPatienceMs = 600_000
const detailLimit = 4608

/** Throws errors whose message is for the person. */
export async function spawnReady<Adopted>(
  order: LaunchOrder & { adopt(): Promise<Adopted | null> },
  needs: EngineNeeds,
): Promise<LaunchedEngine | { adopted: Adopted }>
export async function spawnReady(order: LaunchOrder, needs: EngineNeeds): Promise<LaunchedEngine>
export async function spawnReady(order: LaunchOrder, needs: EngineNeeds) {
  const { texts, services, clock, environment, build } = needs
  const located = await locateEngineExecutable(environment, build)
  if ('error' in located) {
    const explicit = located.error === 'explicit-missing'
    throw new Error(
      texts.hostTranslate(
        explicit ? 'engine.ridavuz_was_not_found_install_it_or_use_eng' : 'engine.ridavuz_was_not_found',
      ),
    )
  }
  const executable = realPathOf(located.path)
  if (!executable || !executableIdentity(executable)) {
    throw new Error(texts.hostTranslate('engine.ridavuz_was_not_found'))
  }
  for (let attempt = 1; ; attempt++) {
    const ended = await launchOnce(executable, order, needs)
    if ('endpoint' in ended) return ended
    if (attempt < attempts) {
      await sleep(clock, 500 * attempt, order.stopped)
      const adopted = order.stopped?.aborted ? null : await order.adopt?.()
      if (adopted) return { adopted }
      continue
    }
    throwIfStopped(order.stopped)
    const error = settingsFileError(ended.firstErrors, needs)
    const detail = `${ended.exit}; ${error.message}${stderrSuffix(ended.stderr)}`
    services.reportProblem('engine', 'Engine could not start', detail, detailLimit)
    throw error
  }
}

/** One process, until it is ready or has ended by itself; everything else throws. */
async function launchOnce(executable: string, order: LaunchOrder, needs: EngineNeeds) {
  const { clock, texts, secrets, processes, services } = needs
  const { stopped, holds } = order
  const probes = createEngineProbes(needs, stopped)
  throwIfStopped(stopped)
  const port = await freeLoopbackPort().catch(() => {
    throw new Error(texts.hostTranslate('engine.no_local_port_is_available'))
  })
  throwIfStopped(stopped)
  const token = Buffer.from(needs.random(32)).toString('base64url')
  secrets.registerSecret(token)
  const startedAt = clock.elapsed()
  const program = needs.startProgram(
    executable,
    ['app-server', '--http', '--host', '127.0.0.1', '--port', String(port)],
    {
      folder: order.folder,
      environment: {
        ...(order.environment ?? engineChildEnv(needs)),
        RIDAVUZ_RUNTIME_TOKEN: token,
        // What the person keeps with us: the agent's commands never see it.
        RIDAVUZ_PRIVATE_FOLDER: needs.userData,
      },
      group: true,
    },
  )
  const given = new URL(`http://127.0.0.1:${port}/`)
  holds?.({ endpoint: given, token, executable, port, program })
  let ready = false
  const output = watchOutput(program, given, clock)
  try {
    let failure: unknown = null
    for (;;) {
      throwIfStopped(stopped)
      if (program.failure) throw new Error(texts.hostTranslate('engine.ridavuz_could_not_start'))
      if (program.exit) {
        // Its last words may still be on their way.
        await Promise.race([program.closed, sleep(clock, 500, stopped)])
        return { exit: describeExit(program), firstErrors: output.firstErrors(), stderr: output.stderr }
      }
      const endpoint = output.endpoint()
      try {
        const identity = await probes.checkEngineHandshake(endpoint, token)
        if (program.exit || stopped?.aborted) continue
        if (endpoint === output.endpoint()) {
          ready = true
          const now = clock.elapsed()
          const { stderr } = output
          const startup = { stdoutListenerMs: output.listenerMs(), firstInfoMs: now - startedAt }
          return { endpoint, token, executable, port, identity, startup, startedAt: now, program, stderr }
        }
        failure = new Error('Runtime listener changed during readiness check')
      } catch (error) {
        failure = error
        // Ours, for it knows the token, yet not one that we can use: waiting won't change that.
        const unsupported = error instanceof EngineHandshakeError
        if (unsupported && (await probes.probeEngineToken(endpoint, token)) === 'accepted') throw error
      }
      const waited = clock.elapsed() - startedAt
      if (waited >= (isMending(output.firstErrors()) ? mendingPatienceMs : patienceMs)) {
        const listener = output.listenerMs() === null ? 'not observed' : `${output.listenerMs()} ms`
        const detail = `pid ${program.pid ?? 'unknown'} after ${waited} ms; stdout listener ${listener}; Runtime info ${describeFailure(failure)}`
        services.reportProblem('engine', 'Engine startup timed out', detail, detailLimit)
        throw new Error(texts.hostTranslate('engine.ridavuz_is_not_responding'))
      }
      await sleep(clock, 100, stopped)
    }
  } finally {
    output.settled()
    if (!ready) {
      await processes.killEngineChild(program)
      holds?.(null)
      secrets.forgetSecret(token)
    }
  }
}

/** Follows what a starting Engine says: the address where it really listens, and its errors. */
function watchOutput(program: Program, given: URL, clock: Clock) {
  const startedAt = clock.elapsed()
  const stderr = new StderrTail(4096)
  const decoder = new TextDecoder()
  const first: Uint8Array[] = []
  let firstSize = 0
  let endpoint = given
  let listenerMs: number | null = null
  let line = ''
  const off = program.onOutput((chunk) => {
    const lines = (line + decoder.decode(chunk, { stream: true })).split('\n')
    line = lines.pop()!.slice(-16_384)
    for (const text of lines) {
      const address = /Runtime API listening on (http:\/\/\S+)/.exec(text)?.[1]
      const named = address && loopbackEngineUrl(address.endsWith('/') ? address : `${address}/`)
      if (!named) continue
      if (named.href !== endpoint.href) endpoint = named
      listenerMs ??= clock.elapsed() - startedAt
    }
  })
  program.onErrorOutput((chunk) => {
    stderr.push(chunk)
    if (firstSize < 8192) first.push(chunk.subarray(0, 8192 - firstSize))
    firstSize += chunk.length
  })
  return {
    stderr,
    endpoint: () => endpoint,
    listenerMs: () => listenerMs,
    firstErrors: () => Buffer.concat(first).toString('utf8'),
    /** Where it listens is settled; what else it says there isn't listened to. */
    settled: off,
  }
}

const describeExit = ({ exit }: Program) =>
  exit?.code === null ? `signal: ${exit.signal ?? ''}` : `exit status: ${exit?.code}`

function throwIfStopped(stopped: AbortSignal | undefined) {
  if (stopped?.aborted) throw new EngineStoppedError('The start was called off')
}

export function freeLoopbackPort(): Promise<number> {
  return new Promise((found, failed) => {
    const server = createServer()
    server.once('error', failed)
    server.listen(0, '127.0.0.1', () => {
      const address = server.address()
      const port = typeof address === 'object' && address ? address.port : 0
      server.close(() => (port ? found(port) : failed(new Error('no port'))))
    })
  })
}
