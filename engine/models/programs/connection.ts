/** One agent program that runs, and the line to it. */
import type {
  ClientContext,
  InitializeResponse,
  RequestPermissionRequest,
  SessionUpdate,
} from '@agentclientprotocol/sdk'
import { type Clock, pause } from '#core/clock.ts'
import { version } from '#core/version.ts'
import type { Reach } from '#engine/run/sandbox.ts'
import type { Run } from '#engine/run/run.ts'
import type { ProgramEntry } from './known.ts'

/** Why a program can't do it, in words for the person. `code` is for pages. */
export class ProgramTrouble extends Error {
  readonly code: string
  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

/** Whoever follows what the program does. */
export interface Listener {
  /** In the order in which it was said; `at` is when. */
  hear(update: SessionUpdate, at: number): Promise<void>
  /** Answers the option that the person takes, or null. */
  decide(request: RequestPermissionRequest): Promise<string | null>
}

export type Connection = Awaited<ReturnType<typeof connectProgram>>

export interface ConnectionNeeds {
  entry: ProgramEntry
  folder: string
  reach: Reach
  run: Pick<Run, 'find' | 'talk'>
  clock: Clock
}

/** Beginning takes some of them long, the first time. */
const patienceMs = 60_000
const signInWanted = -32000

export async function connectProgram({ entry, folder, reach, run, clock }: ConnectionNeeds) {
  const { name, command } = entry
  const [program, ...args] = command
  const file = await run.find(program)
  if (!file) throw new ProgramTrouble('not_installed', `${name} isn’t installed: there is no program “${program}”.`)
  const acp = await import('@agentclientprotocol/sdk')

  let listener: Listener | null = null
  let hearing: Promise<unknown> = Promise.resolve()
  let isOver = false
  let isStopped = false
  let isEndless = false
  let controller!: ReadableStreamDefaultController<Uint8Array>
  const heard = new ReadableStream<Uint8Array>({
    start: (given) => {
      controller = given
    },
    /** A message has become too long, or we have stopped it. Nothing can be said to it any more. */
    cancel() {
      isOver = true
      isEndless = !isStopped
      talk.stop()
    },
  })
  const talk = await run.talk({ file, args, folder, reach, hear: (chunk) => !isOver && controller.enqueue(chunk) })
  const said = new WritableStream<Uint8Array>({ write: talk.say })
  const over = talk.ended.then(({ how, exitCode }) => {
    if (!isOver) controller.close()
    isOver = true
    if (isEndless) return new ProgramTrouble('endless', `${name} has written far too much at once.`)
    const line = command.join(' ')
    const code = exitCode === null ? '' : ` (exit code ${exitCode})`
    return how === 'not_started'
      ? new ProgramTrouble('not_installed', `${name} can’t be started: “${line}” is no program.`)
      : new ProgramTrouble('ended', `${name} has ended by itself${code}. Start it in a terminal to see why.`)
  })

  const connection = acp
    .client({ name: 'ridavuz' })
    .onNotification('session/update', ({ params }) => {
      const by = listener
      if (!by) return
      const at = clock.now()
      // What can't be written is told by the next call of the turn itself.
      hearing = hearing.then(() => by.hear(params.update, at)).catch(() => {})
    })
    .onRequest('session/request_permission', async ({ params }) => {
      await hearing
      const optionId = await listener?.decide(params).catch(() => null)
      return { outcome: optionId ? { outcome: 'selected', optionId } : { outcome: 'cancelled' } }
    })
    .connect(acp.ndJsonStream(said, heard))

  /** Asks it something. Rejects with words for the person. */
  async function ask<T>(
    question: (agent: ClientContext) => Promise<T>,
    limitMs: number | null = patienceMs,
  ): Promise<T> {
    let cancel = () => {}
    const late = new Promise<ProgramTrouble>((done) => {
      const giveUp = () => done(new ProgramTrouble('silent', `${name} doesn’t answer.`))
      if (limitMs !== null) cancel = clock.after(limitMs, giveUp)
    })
    try {
      const answer = question(connection.agent).then((value) => ({ value }))
      const first = await Promise.race([answer, over, late])
      if (first instanceof ProgramTrouble) throw first
      return first.value
    } catch (error) {
      if (error instanceof ProgramTrouble) throw error
      // The line breaks a moment before the program is known to have ended.
      throw (await Promise.race([over, pause(clock, 300)])) ?? troubleFrom(error)
    } finally {
      cancel()
    }
  }

  function troubleFrom(error: unknown) {
    const { code, message } = error as { code?: unknown; message?: unknown }
    if (code === signInWanted) {
      return new ProgramTrouble(
        'needs_sign_in',
        `${name} wants you to sign in. Start “${program}” in a terminal for that.`,
      )
    }
    const words = String(message ?? error).replace(/[\0-\x1f\x7f]+/g, ' ')
    return new ProgramTrouble('refused', `${name}: ${words.slice(0, 500)}`)
  }

  function stop() {
    isStopped = true
    connection.close()
    talk.stop()
  }

  try {
    const about: InitializeResponse = await ask((agent) =>
      agent.request('initialize', {
        protocolVersion: acp.PROTOCOL_VERSION,
        // It works on files and runs commands itself, once it has asked.
        clientCapabilities: {},
        clientInfo: { name: 'ridavuz', title: 'Ridavuz', version },
      }),
    )
    if (about.protocolVersion !== acp.PROTOCOL_VERSION) {
      throw new ProgramTrouble('no_acp', `${name} speaks another version of the protocol. Update it, then try again.`)
    }
    return {
      about,
      ask,
      stop,
      get isOver() {
        return isOver || isStopped
      },
      /** Until it is called again. Null: nobody is interested. */
      listen(by: Listener | null) {
        listener = by
      },
      /** All that was said so far has been dealt with. */
      async settled() {
        if (isOver) await connection.closed
        await new Promise((done) => setImmediate(done))
        await hearing
      },
    }
  } catch (error) {
    stop()
    throw error
  }
}
