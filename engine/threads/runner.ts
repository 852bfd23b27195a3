import { type Clock, pause } from '#core/clock.ts'
import { Author } from '#core/engine/turns.ts'
import { read } from '#core/records/open.ts'
import { saidIn, spoken } from '#engine/agent/said.ts'
import type { HookEvent } from '#engine/hooks/events.ts'
import type { Listening } from '#engine/hooks/hooks.ts'
import type { Thinker } from '#engine/models/thinker.ts'
import type { ItemRecord } from '#engine/records.ts'
import { isFull } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import type { Writing } from '#engine/store/writer.ts'
import { type Ending, endTurn } from './endings.ts'
import { addEvents } from './events.ts'
import { diskIsFull } from './fullDisk.ts'
import { type InstructionsFor, type Start, turnFor } from './providerTurn.ts'
import { loadThread, runningIn } from './threads.ts'
import { createTitles } from './titles.ts'
import { createWork, hear, saidMeanwhile, TurnOver, type Watched, type Work } from './work.ts'

export interface FolderState {
  branch?: string
  /** It holds changes that are in no commit. */
  dirty: boolean
}

export interface Runner {
  /** Begins to work on a turn that the store already knows as this Engine's. */
  start(start: Start): void
  readonly running: number
  /** Ends all turns as interrupted, with what they have so far. */
  stop(): Promise<void>
}

/** So long a turn's end may wait to know how its folder stands; without an answer lists show what they did. */
const longestLook = 500

/** How long whoever thinks may take to let go of its turn, in milliseconds. */
const graceFor = (reason: unknown) => (isShutdown(reason) ? 200 : 1000)

const isShutdown = (reason: unknown) => reason instanceof TurnOver && reason.because === 'shutdown'

export interface RunnerNeeds {
  store: Store
  clock: Clock
  provider: Thinker
  /** Keeps what calls change. */
  changes?: Watched['changes'] | undefined
  hooks?: Listening | undefined
  /** What the agent is told of itself there. */
  instructionsFor?: InstructionsFor | undefined
  /** What it has to wait for before it can end. Answers what it is to hear of that. */
  awaited?(work: Work): Promise<string | null>
  /** Keeps what still runs when a turn ends by itself. Answers the items that show it. */
  leave?(sql: Writing, thread: string, turn: string): ReadonlySet<string>
  lookAtFolder(folder: string): Promise<FolderState>
  log(line: string): void
}

export function createRunner({
  store,
  clock,
  provider,
  changes,
  hooks,
  instructionsFor,
  awaited,
  leave,
  lookAtFolder,
  log,
}: RunnerNeeds): Runner {
  const running = new Map<Work, Promise<void>>()
  const titles = createTitles({ store, clock, provider })
  let stopping = false

  const tell = (event: HookEvent, { threadId: thread, workspace: folder }: Start, more: object = {}) =>
    hooks?.tell(event, () => {
      const { mode, isFirst } = store.read((sql) => ({
        mode: loadThread(sql, thread)?.mode,
        isFirst: sql.all('select n from turns where thread = ? limit 2', thread).length === 1,
      }))
      return event !== 'session_start' || isFirst ? { thread, folder, mode, more } : null
    })

  function tellEnd(start: Start, { status, error }: Omit<Ending, 'at'>) {
    const more = { status, ...(error && { error }) }
    const events = [...(error ? (['on_error', 'session_error'] as const) : []), 'turn_end', 'session_idle'] as const
    for (const event of events) tell(event, start, more)
  }

  async function run(work: Work, start: Start) {
    for (const event of ['session_start', 'session_busy'] as const) tell(event, start)
    let prompt = start.prompt
    let images = start.images
    let makeRoom = start.makeRoom
    let author = start.author
    for (;;) {
      const ending = await think(work, { ...start, prompt, images, makeRoom, author })
      const heard = ending.status === 'completed' ? await hearOthers(work) : null
      if (heard) {
        prompt = heard
        author = undefined
        images = []
        makeRoom = undefined
        continue
      }
      const folder = await look(work, start.workspace)
      const more = await endIt(work, { ...ending, folder })
      if (!more) {
        if (ending.status === 'completed' && start.makeRoom === undefined)
          titles.replied(work, () => turnFor(work, start, instructionsFor))
        return tellEnd(start, ending)
      }
      const said = more.map(saidIn)
      const isOfOne = said.every(({ by }) => by === said[0]!.by)
      author = isOfOne ? (read(Author, more[0]!.metadata?.author) ?? undefined) : undefined
      prompt = said.map((one) => (isOfOne ? one.text : spoken(one))).join('\n\n')
      images = []
      makeRoom = undefined
    }
  }

  /** Whatever becomes of them, the turn comes to its end. */
  const hearOthers = async (work: Work) =>
    awaited?.(work).catch((error) => {
      log(`Turn ${work.turnId} ends without those that it has sent out: ${String(error)}`)
      return null
    })

  /** One call of the provider, until it is through or the turn is over. */
  async function think(work: Work, start: Start): Promise<Omit<Ending, 'at'>> {
    const letGo = new Promise<void>((done) => {
      const wait = () => void pause(clock, graceFor(work.signal.reason)).then(done)
      if (work.signal.aborted) wait()
      work.signal.addEventListener('abort', wait, { once: true })
    })
    try {
      await Promise.race([provider.run(turnFor(work, start, instructionsFor)), letGo])
      return { status: work.signal.aborted ? 'interrupted' : 'completed' }
    } catch (error) {
      if (work.signal.aborted) return { status: 'interrupted' }
      log(`Turn ${work.turnId} failed: ${error instanceof Error ? error.stack : String(error)}`)
      return { status: 'failed', error: wordsFor(error) }
    }
  }

  async function look(work: Work, folder: string | null): Promise<FolderState | null> {
    if (!folder || isShutdown(work.signal.reason)) return null
    return Promise.race([lookAtFolder(folder).catch(() => null), pause(clock, longestLook).then(() => null)])
  }

  /** Answers the words that came too late for the provider to hear: with them the turn goes on. */
  async function endIt(work: Work, ending: Omit<Ending, 'at'>): Promise<ItemRecord[] | null> {
    const { threadId, turnId } = work
    let because: TurnOver['because'] = 'done'
    for (let tries = 0; ; tries++) {
      try {
        const more = await work.write((sql) => {
          const now = runningIn(sql, threadId)
          if (now?.runner !== store.alive.id || now.turn !== turnId) return null
          const at = new Date(clock.now()).toISOString()
          const events = work.settleHeard(sql, at)
          const words = ending.status === 'completed' && !now.stopping ? saidMeanwhile(sql, threadId, turnId) : []
          events.push(...words.flatMap((item) => hear(sql, threadId, item, at)))
          if (events.length) addEvents(sql, threadId, events, at)
          if (words.length) return words
          if (now.stopping) because = 'stopped'
          const how = now.stopping ? { status: 'interrupted' as const, folder: ending.folder } : ending
          const left = how.status === 'interrupted' ? undefined : leave?.(sql, threadId, turnId)
          endTurn(sql, threadId, turnId, { ...how, left, at })
          return null
        })
        if (!more) work.end(new TurnOver(because))
        return more
      } catch (error) {
        // A disk that is full to the last. The turn can't be left as running for ever: it ends once there is room.
        if (!tries) log(`Turn ${turnId} could not be ended yet: ${String(error)}`)
        await pause(clock, 1000)
      }
    }
  }

  return {
    start(start) {
      const { threadId, turnId, workspace: folder } = start
      const watched = changes && folder !== null ? { folder, changes } : null
      const waitsForPerson = () => tell('waiting_for_user', start)
      const work = createWork({ store, clock, threadId, turnId, watched, waitsForPerson, asks: start.kind === 'run' })
      watched?.changes.prepare(watched.folder).catch(() => {})
      running.set(
        work,
        run(work, start)
          .catch((error) => log(`Turn ${start.turnId} was lost: ${String(error)}`))
          .finally(() => running.delete(work)),
      )
      if (stopping) work.end(new TurnOver('shutdown'))
    },
    get running() {
      return running.size
    },
    async stop() {
      stopping = true
      titles.stop()
      for (const work of running.keys()) work.end(new TurnOver('shutdown'))
      while (running.size) await Promise.all(running.values())
    },
  }
}

function wordsFor(error: unknown) {
  if (isFull(error)) return diskIsFull
  const words = (error instanceof Error ? error.message : String(error)).trim()
  return words.slice(0, 2000) || 'Something went wrong.'
}
