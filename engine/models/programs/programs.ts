/**
 * Agent programs of other makers, which work on a conversation in place of our own agent. They start only in folders that
 * the person trusts, ask through our approvals, see nothing of this application's own data, and end with their Engine.
 */
import type { ContentBlock, SessionModeState } from '@agentclientprotocol/sdk'
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { whileOn } from '#core/whileOn.ts'
import { fields, text } from '#engine/http/route.ts'
import type { Thinker } from '#engine/models/thinker.ts'
import type { ExecutorRecord, ItemRecord, Posture } from '#engine/records.ts'
import type { SettingsFile } from '#engine/settings/file.ts'
import type { Toolbox } from '#engine/tools/tool.ts'
import { enterFenced, type Fence } from '#engine/tools/fence/fence.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { type Connection, type ConnectionNeeds, connectProgram, ProgramTrouble } from './connection.ts'
import { type ProgramEntry, programsIn } from './known.ts'
import { choicesOf, choose, type Session } from './options.ts'
import { createShow } from './show.ts'

export interface ProgramsNeeds {
  workspaces: Workspaces
  file: Pick<SettingsFile, 'read'>
  clock: Clock
  /** What stands before words of the person, such as what they call by a slash. */
  before?: Toolbox['before']
  /** What it has to know when it begins on a conversation. */
  about?(turn: Turn): Promise<string>
  /** The same turn, of whose calls the person's hooks hear. */
  heard?(turn: Turn): Turn
}

export type Programs = ReturnType<typeof createPrograms>

/** A program that works on a conversation, or was asked what it offers. */
interface Running {
  /** What it was started with. With anything else another one is. */
  like: string
  connection: Connection
  session: Session
  /** What it had set by itself. */
  usual: { model: string | null; level: string | null; mode: string | null }
  /** Without more work it ends after a while. */
  rest(): void
  wake(): void
}

type Start = Pick<ConnectionNeeds, 'entry' | 'folder' | 'reach'>

/** What the conversation keeps of the program's own session. */
interface Kept {
  program: string
  session: string
  /** A copy of the conversation can't go on with it. */
  thread: string
  /** Nor can one that was condensed since. */
  digest: string | null
  /** Stands for what it has heard of itself. */
  told?: string
}

/** Starting takes seconds, so a program stays for a while when its work is done. */
const restMs = 600_000
const restAfterQuestionMs = 60_000
/** So long it may take to stop by itself. */
const stopMs = 700
const longestHistory = 60_000

export function createPrograms({ workspaces, file, clock, before: aboutWords, about, heard }: ProgramsNeeds) {
  const { run } = workspaces
  const working = new Map<string, Running>()
  const asked = new Map<string, Promise<Running>>()
  /** One after the other: each changes the model. */
  const looking = new WeakMap<Running, Promise<unknown>>()
  const versions = new Map<string, string>()

  const find = (id: string) => programsIn(file.read()).find((one) => one.id === id)

  function entryOf(id: string, name: string): ProgramEntry {
    const entry = find(id)
    if (!entry) throw new ProgramTrouble('unknown_agent', `${name} is no longer among the agent programs.`)
    return entry
  }

  async function enter(entry: ProgramEntry, folder: string | null, posture: Posture) {
    if (folder === null) throw new ProgramTrouble('untrusted', `${entry.name} needs a folder to work in.`)
    const fence = await enterFenced(workspaces, folder, posture)
    if (!fence.isTrusted) {
      throw new ProgramTrouble(
        'untrusted',
        `${entry.name} starts only in folders that you trust, and you don’t trust this one.`,
      )
    }
    const { restrict_network, extends: profile } = fence.rules
    if (!fence.isFree && (restrict_network || profile === 'strict' || profile === 'read-only')) {
      throw new ProgramTrouble('fenced', `The sandbox.toml of this folder allows less than ${entry.name} needs to run.`)
    }
    return fence
  }

  /** It keeps its own sign-in and settings in the person's folders, so it has to reach more than a command. */
  async function startFor(entry: ProgramEntry, { inside, reach, isFree }: Fence, signal: AbortSignal): Promise<Start> {
    const given = await reach(signal)
    const protectedOnes = isFree ? [] : ['.ssh', '.aws'].map((name) => join(run.home, name))
    const closed = [...(given.closed ?? []), ...protectedOnes]
    return { entry, folder: inside.root, reach: { ...given, profile: 'off', closed } }
  }

  async function begin(
    start: Start,
    open: (connection: Connection) => Promise<Session & { modes: SessionModeState | null }>,
    { restsFor, gone }: { restsFor: number; gone(): void },
  ): Promise<Running> {
    const connection = await connectProgram({ ...start, run, clock })
    const said = connection.about.agentInfo?.version
    if (said) versions.set(start.entry.id, said)
    let cancel = () => {}
    function end() {
      connection.stop()
      gone()
    }
    try {
      const { modes, ...session } = await open(connection)
      return {
        ...{ like: JSON.stringify(start), connection, session },
        usual: {
          model: choicesOf(session, 'model')?.current ?? null,
          level: choicesOf(session, 'thought_level')?.current ?? null,
          mode: usualMode(modes),
        },
        rest() {
          cancel()
          cancel = clock.after(restsFor, end)
        },
        wake: () => cancel(),
      }
    } catch (error) {
      connection.stop()
      throw error
    }
  }

  async function newSession(connection: Connection, cwd: string) {
    const made = await connection.ask((agent) => agent.request('session/new', { cwd, mcpServers: [] }))
    return { id: made.sessionId, options: made.configOptions ?? [], modes: made.modes ?? null }
  }

  /** Goes on with a session of before; null when the program can't. */
  async function oldSession(connection: Connection, cwd: string, sessionId: string) {
    const { loadSession, sessionCapabilities } = connection.about.agentCapabilities ?? {}
    const method = sessionCapabilities?.resume ? 'session/resume' : loadSession ? 'session/load' : null
    if (!method) return null
    try {
      const made = await connection.ask((agent) => agent.request(method, { sessionId, cwd, mcpServers: [] }))
      // It may tell all that was said, which stands here already.
      await connection.settled()
      return { id: sessionId, options: made.configOptions ?? [], modes: made.modes ?? null }
    } catch (error) {
      if (connection.isOver) throw error
      return null
    }
  }

  /** The program that works on this conversation, and what it has to be told of itself and of what was said before. */
  async function programFor(turn: Turn, entry: ProgramEntry, fence: Fence) {
    const history = turn.history()
    const digest = history[0]?.kind === 'context_compaction' ? history[0].id : null
    const last = turn.memory.read().at(-1)?.message as Kept | undefined
    const isSame = last?.program === entry.id && last.thread === turn.threadId && last.digest === digest
    // What is off limits can change, and holds only from a start on.
    const start = await startFor(entry, fence, turn.signal)
    const like = JSON.stringify(start)
    const known = working.get(turn.threadId)
    known?.wake()
    const words = turn.instructions ?? ''
    const told = createHash('sha256').update(words).digest('hex')
    const isHeard = !words || last?.told === told
    const news = isHeard ? '' : `From now on this holds in place of what you have heard of yourself.\n\n${words}`
    if (known && isSame && known.like === like && !known.connection.isOver && known.session.id === last.session) {
      return { running: known, kept: { ...last, told }, before: news }
    }
    known?.connection.stop()
    working.delete(turn.threadId)

    let isNew = false
    const cwd = start.folder
    const running: Running = await begin(
      start,
      async (connection) => {
        const old = isSame ? await oldSession(connection, cwd, last.session) : null
        isNew = !old
        return old ?? newSession(connection, cwd)
      },
      { restsFor: restMs, gone: () => working.get(turn.threadId) === running && working.delete(turn.threadId) },
    )
    if (turn.signal.aborted) {
      running.connection.stop()
      throw turn.signal.reason
    }
    working.set(turn.threadId, running)
    if (!isNew) return { running, kept: { ...last!, told }, before: news }
    const kept: Kept = { program: entry.id, session: running.session.id, thread: turn.threadId, digest }
    await turn.memory.renew([kept])
    const before = [words, await about?.(turn), whatWasSaid(history)].filter(Boolean).join('\n\n')
    return { running, kept: { ...kept, told }, before }
  }

  async function setUp({ connection, session, usual }: Running, turn: Turn, executor: ExecutorRecord) {
    const { model = usual.model, thought_level: level = usual.level } = executor
    if (model) await choose(connection, session, 'model', model)
    // Each model has its own levels.
    const levels = choicesOf(session, 'thought_level')
    if (level && levels?.choices.some(({ value }) => value === level)) {
      await choose(connection, session, 'thought_level', level)
    }
    if (usual.mode) {
      const modeId = turn.isPlanning() ? planMode : usual.mode
      await connection.ask((agent) => agent.request('session/set_mode', { sessionId: session.id, modeId }))
    }
  }

  async function work(turn: Turn, executor: ExecutorRecord) {
    const entry = entryOf(executor.agent_id, executor.agent_name)
    const fence = await enter(entry, turn.workspace, turn.posture())
    const { running, kept, before } = await programFor(turn, entry, fence)
    const { connection, session } = running
    const show = createShow({
      turn: heard?.(turn) ?? turn,
      by: entry.id,
      fence,
      clock,
      allowsCommands: workspaces.allowsCommands,
    })
    const stop = () => {
      connection.ask((agent) => agent.notify('session/cancel', { sessionId: session.id })).catch(() => {})
    }
    try {
      await whileOn(turn.signal, Promise.all([setUp(running, turn, executor), turn.follow()]))
      const called = (await aboutWords?.(turn, [turn.prompt])) ?? []
      const first = [before, ...called].filter(Boolean).join('\n\n')
      const prompt = promptFor(turn, first, connection.about.agentCapabilities?.promptCapabilities?.image === true)
      if (turn.images.length && !prompt.some(({ type }) => type === 'image')) {
        await turn.status(`${entry.name} can’t see pictures, and works without them.`)
      }
      // From here to the question there is no wait in which a stop could be missed.
      turn.signal.throwIfAborted()
      connection.listen(show)
      turn.signal.addEventListener('abort', stop, { once: true })
      const answer = connection.ask((agent) => agent.request('session/prompt', { sessionId: session.id, prompt }), null)
      const stopped = new Promise<null>((done) => {
        turn.signal.addEventListener('abort', () => void pause(clock, stopMs).then(() => done(null)), { once: true })
      })
      const ended = await Promise.race([answer, stopped])
      // It goes on all the same, so it has to go.
      if (!ended) connection.stop()
      turn.signal.throwIfAborted()
      // Whoever was stopped hears it once more.
      if (before) await turn.memory.renew([kept])
      await connection.settled()
      await show.end()
      const why = ended && unfinished[ended.stopReason as keyof typeof unfinished]
      if (why) throw new Error(`${entry.name} ${why}`)
      if (show.isSilent()) await turn.status(`${entry.name} has ended without a word.`)
    } catch (error) {
      // What it has said and done before stands all the same.
      const close = () => connection.settled().then(() => show.end(true))
      if (!turn.signal.aborted) await close().catch(() => {})
      throw error
    } finally {
      turn.signal.removeEventListener('abort', stop)
      connection.listen(null)
      running.rest()
    }
  }

  /** For whoever only wants to know something. */
  async function askable(start: Start): Promise<Running> {
    const like = JSON.stringify(start)
    let running = asked.get(like)
    if (!running) {
      const more = { restsFor: restAfterQuestionMs, gone: () => void asked.delete(like) }
      running = begin(start, (connection) => newSession(connection, start.folder), more)
      asked.set(like, running)
      running.catch(more.gone)
    }
    if (!(await running).connection.isOver) return running
    if (asked.get(like) === running) asked.delete(like)
    return askable(start)
  }

  /** What a program offers in a folder. Pages ask twice at once: for its models, and for what one of them can do. */
  async function offers(id: string, folder: string, wanted: string | null) {
    const entry = entryOf(id, id)
    const running = await askable(
      await startFor(entry, await enter(entry, folder, 'ask'), new AbortController().signal),
    )
    const { connection, session, usual } = running
    async function look() {
      running.wake()
      try {
        const model = wanted ?? usual.model
        if (model) await choose(connection, session, 'model', model)
        return { models: choicesOf(session, 'model'), levels: choicesOf(session, 'thought_level') }
      } finally {
        running.rest()
      }
    }
    const answer = (looking.get(running) ?? Promise.resolve()).then(look)
    looking.set(
      running,
      answer.catch(() => {}),
    )
    return answer
  }

  const thinker: Thinker = {
    async run(turn) {
      const { program } = turn.provider
      if (!program) throw new Error('This conversation names no agent program.')
      await work(turn, program)
    },
  }

  return {
    ...thinker,
    offers,
    async list() {
      const all = programsIn(file.read()).map(async (entry) => {
        const isFound = (await run.find(entry.command[0])) !== null
        return { ...entry, isFound, version: versions.get(entry.id) ?? null }
      })
      return (await Promise.all(all)).filter(({ isFound, custom }) => isFound || custom)
    },
    /** Who shall work on a new conversation, as pages say it; null when there is no such program. */
    executorFrom(body: unknown): ExecutorRecord | null {
      const { agent_id, thought_level, config } = fields(body)
      const entry = find(text(agent_id) ?? '')
      if (!entry) return null
      const model = text(fields(config).model)?.trim()
      const level = text(thought_level)?.trim()
      return {
        ...{ kind: 'acp', agent_id: entry.id, agent_name: entry.name, transport: 'acp' },
        ...(model && { model }),
        ...(level && { thought_level: level }),
      }
    },
  }
}

const planMode = 'plan'

/** In which it works. Null where it has none for plans: it hears from each answer then that it is only a plan. */
function usualMode(modes: SessionModeState | null): string | null {
  const ids = modes?.availableModes.map(({ id }) => id) ?? []
  if (!ids.includes(planMode)) return null
  // A session that it goes on with may have ended in a plan.
  return (modes!.currentModeId === planMode ? ids.find((id) => id !== planMode) : modes!.currentModeId) ?? null
}

const unfinished = {
  max_tokens: 'has stopped in the middle: the answer has reached its longest length. Ask it to go on.',
  max_turn_requests: 'has stopped in the middle, after as many steps as it takes at once. Ask it to go on.',
  refusal: 'doesn’t want to go on with this.',
}

function promptFor({ prompt, images }: Turn, before: string, readsImages: boolean): ContentBlock[] {
  const words = before ? `${before}\n\nThe person says now:\n${prompt}` : prompt
  const seen = readsImages ? images : []
  return [
    { type: 'text', text: words },
    ...seen.map(({ mime, dataBase64 }) => ({ type: 'image' as const, mimeType: mime, data: dataBase64 })),
  ]
}

/** For a program that wasn't there: the newest of what was said. */
function whatWasSaid(history: readonly ItemRecord[]): string {
  const who: Partial<Record<ItemRecord['kind'], string>> = {
    user_message: 'Person',
    agent_message: 'You',
    context_compaction: 'Before',
  }
  const lines = history.flatMap(({ kind, detail }) => (who[kind] && detail ? [`${who[kind]}: ${detail}`] : []))
  if (!lines.length) return ''
  return `This conversation goes on. What was said so far:\n\n${lines.join('\n\n').slice(-longestHistory)}`
}
