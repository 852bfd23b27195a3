/**
 * Hands out the tasks of missions to workers. Each worker is a conversation like any other; only here is known that they
 * belong together.
 */
import type { Clock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import type { FullCatalog } from '#engine/models/catalog.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { loadSpecialist, type Specialist } from '#engine/crew/specialists.ts'
import { usualSetUp } from '#engine/crew/setUp.ts'
import type { Answer, ThreadSummary } from '#engine/records.ts'
import type { Settings } from '#engine/settings/settings.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import type { Writing } from '#engine/store/writer.ts'
import { beginTurn } from '#engine/threads/begin.ts'
import { loadAsk } from '#engine/threads/asks.ts'
import { cancelAsks, endTurn } from '#engine/threads/endings.ts'
import { addEvents, type NewEvent } from '#engine/threads/events.ts'
import { waitingIn, withPosture } from '#engine/threads/helpers.ts'
import { newId } from '#engine/threads/ids.ts'
import { newThread } from '#engine/threads/newThread.ts'
import { readPosture } from '#engine/threads/posture.ts'
import { askLater } from '#engine/threads/question.ts'
import { findFolder } from '#engine/threads/routes/turns.ts'
import type { Runner } from '#engine/threads/runner.ts'
import { startTurn } from '#engine/threads/startTurn.ts'
import { requestStop } from '#engine/threads/stop.ts'
import { loadThread, runningIn, saveThread } from '#engine/threads/threads.ts'
import { loadTurn } from '#engine/threads/turns.ts'
import { changesIn, findCheck } from './check.ts'
import {
  askedBy,
  type Attempt,
  calledIn,
  findWorker,
  isAtWork,
  lastAttempt,
  loadMission,
  type Mission,
  orphans,
  type Report,
  saveMission,
  type Task,
} from './kept.ts'
import { refusalFor, thinkingFor } from './models.ts'
import { began, ended, goesOn, pauses, workerBegan, workerEnded } from './tell.ts'
import { givesUpLabel, goesOnLabel, goOnQuestion, overview, rulesFor } from './words.ts'

export interface MissionNeeds {
  store: Store
  clock: Clock
  runner: Pick<Runner, 'start'>
  catalog: Pick<FullCatalog, 'forNewThreads' | 'askedBy'>
  settings: Pick<Settings, 'value'>
  /** The folder of this Engine. */
  folder: string
  /** Keeps a place in a folder out of what people commit there. */
  hideFromGit?: ((folder: string, place: string) => Promise<void>) | undefined
  log(line: string): void
}

export interface Called {
  name: string
  agents: readonly { name: string; brief: string; writable_paths?: string[] | undefined }[]
}

type Waiting = Pick<Turn, 'threadId' | 'turnId' | 'signal' | 'hasSteers'>

export type Missions = ReturnType<typeof createMissions>

/** So many workers of a mission are at it at a time. Who waits for the person counts, or questions would pile up. */
const mostAtWork = 4

/** Where workers leave notes for each other. */
const notes = '.ridavuz/context'
const boundsOf = ({ writable_paths: paths }: Task) => (paths?.length ? [...paths, notes] : undefined)

const unsaid = 'It ended without saying whether its task is done.'
const without = 'Its Vuzez is no longer there, or works through an agent program now.'

/**
 * The saved Vuzez that a task names; null where it names none. Undefined where that one can't do it any more: nothing keeps
 * an agent program to its part.
 */
export function specialistFor(sql: Sql, profile = ''): Specialist | null | undefined {
  const [, saved] = /^vuzez:(.+)$/.exec(profile) ?? []
  if (saved === undefined) return null
  const found = loadSpecialist(sql, saved)
  return found?.external_agent_id === null ? found : undefined
}

export function createMissions(needs: MissionNeeds) {
  const { store, clock, runner, catalog, settings, folder, hideFromGit, log } = needs
  /** Of each conversation in which a worker of ours is at work. */
  const followed = new Map<string, Off>()
  let isStopping = false

  const now = () => new Date(clock.now()).toISOString()

  /** Writes down the change and what follows from it. Only then does anybody begin to work. */
  async function change<Result>(
    id: string,
    make: (sql: Writing, mission: Mission, at: string) => Result,
    { wasCut = false } = {},
  ) {
    store.enter()
    const { result, begun } = await store.write((sql) => {
      const mission = loadMission(sql, id)
      if (!mission) return { result: null, begun: [] }
      const at = now()
      const result = make(sql, mission, at)
      return { result, begun: goOn(sql, mission, at, wasCut) }
    })
    for (const { thread, go } of begun) {
      go()
      follow(id, thread)
    }
    return result
  }

  /** Looks again whenever something happens there, until nobody works there any more. */
  function follow(mission: string, thread: string) {
    if (followed.has(thread)) return
    const look = () => {
      if (isStopping || store.read((sql) => runningIn(sql, thread))) return
      followed.get(thread)?.()
      followed.delete(thread)
      change(mission, () => {}).catch((error) => log(`The mission ${mission} stands still: ${String(error)}`))
    }
    followed.set(thread, store.changes.follow(thread, look))
    // It may be over already.
    look()
  }

  /**
   * Notes who has ended, and begins what can begin. All in one write, so that no task is ever taken twice. `wasCut`: its
   * Engine has ended, and the person has to say whether it goes on.
   */
  function goOn(sql: Writing, mission: Mission, at: string, wasCut: boolean): { thread: string; go(): void }[] {
    const { thread } = mission
    const isTheirs = mission.runner !== null && mission.runner !== store.alive.id
    if (mission.status !== 'running' || thread === null || isTheirs) {
      saveMission(sql, mission)
      return []
    }
    const events: NewEvent[] = mission.tasks.filter(isAtWork).flatMap((task) => settle(sql, mission, task, at))
    const begun: { thread: string; go(): void }[] = []
    const most = Math.min(mostAtWork, Math.max(1, mission.max_workers))
    const open = mission.tasks.filter(({ status, is_held: isHeld }) => status === 'enqueued' && !isHeld)
    // Whom the person talks with begins after that.
    const spokenTo = open.filter((task) => runningIn(sql, task.thread ?? ''))
    for (const next of open) {
      if (mission.tasks.filter(isAtWork).length >= most) break
      if (spokenTo.includes(next)) continue
      const { go, event } = begin(sql, mission, next, at)
      events.push(event)
      begun.push({ thread: next.thread!, go })
    }
    begun.push(...spokenTo.map((task) => ({ thread: task.thread!, go() {} })))
    if (!begun.length && !mission.tasks.some(isAtWork)) events.push(rest(mission, at))
    events.push(...(wasCut ? askWhetherItGoesOn(sql, mission, at) : takeBackQuestion(sql, mission, at)))
    saveMission(sql, { ...mission, updated_at: at })
    if (events.length) {
      const leader = loadThread(sql, thread)
      const unread = leader?.unread || mission.runner === null
      const waiting = { pending_attention_count: waitingIn(sql, thread) }
      if (leader) saveThread(sql, { ...leader, ...waiting, ...endingFor(leader, mission), updated_at: at, unread })
      addEvents(sql, thread, events, at)
    }
    return begun
  }

  function begin(sql: Writing, mission: Mission, task: Task, at: string) {
    const leader = loadThread(sql, mission.thread!)
    const id = newId('agent')
    const specialist = specialistFor(sql, task.agent_profile)
    const own = task.thread ? loadThread(sql, task.thread) : null
    const thread = withPosture(sql, {
      ...(own ?? conversationFor(sql, mission, task, { leader, specialist }, at)),
      helps: {
        ...{ thread: mission.thread!, agent_id: id, name: task.name, writable_paths: boundsOf(task) },
        most:
          specialist === undefined
            ? (own?.helps?.most ?? 'ask')
            : (readPosture(specialist?.permission_posture ?? '') ?? undefined),
      },
    })
    saveThread(sql, thread)
    task.thread = thread.id
    const workspace = findFolder(thread.workspace)
    // What an agent has written are no words of the person.
    const sender = mission.is_called && (loadSpecialist(sql, leader?.vuzez_id ?? '')?.name ?? 'Ridavuz')
    const message = { prompt: task.instructions, images: [], ...(sender && { sender }) }
    const given = { store, runner, usual: catalog.forNewThreads(), workspace: workspace || null }
    const { turn, go } = startTurn(sql, thread, message, given, at)!
    const attempt: Attempt = { id, number: task.attempts.length + 1, turn: turn.id, began_at: at }
    task.attempts.push(attempt)
    task.status = 'leased'
    const event = workerBegan(mission, task, attempt)
    const error =
      (workspace === false && `The folder ${thread.workspace} is not there.`) ||
      (specialist === undefined && without) ||
      refusalFor(sql, catalog, thread)
    if (!error) return { event, go }
    endTurn(sql, thread.id, turn.id, { status: 'failed', error, at })
    return { event, go: () => {} }
  }

  function conversationFor(
    sql: Sql,
    mission: Mission,
    task: Task,
    { leader, specialist }: { leader: ThreadSummary | null; specialist: Specialist | null | undefined },
    at: string,
  ) {
    const thinks = thinkingFor(sql, catalog, { task, leader, specialist })
    return newThread(
      {
        ...Object.fromEntries(Object.entries(thinks).filter(([, value]) => value)),
        ...{ title: task.name, workspace: mission.workspace ?? mission.folder, origin: { kind: 'agent' } },
        system_prompt: rulesFor(mission, task),
        ...(specialist && { vuzez_id: specialist.id }),
      },
      at,
    )
  }

  /** Nothing where it is still at work. */
  function settle(sql: Writing, mission: Mission, task: Task, at: string): NewEvent[] {
    const attempt = lastAttempt(task)!
    const turn = loadTurn(sql, task.thread ?? '', attempt.turn)
    if (turn?.status === 'in_progress' || turn?.status === 'queued') return []
    attempt.ended_at = turn?.ended_at ?? at
    attempt.changes = changesIn(sql, task.thread ?? '', attempt.turn)
    const { report } = attempt
    if (turn?.status === 'completed' && report?.is_done) {
      const check = findCheck(sql, attempt.turn, report)
      if (check) attempt.check = check
      task.status = attempt.outcome = check && check.exit_code !== 0 ? 'failed' : 'completed'
      if (task.status === 'failed') attempt.error = `Its check didn’t pass: ${check!.command}`
    } else if (attempt.is_given_up) {
      task.status = attempt.outcome = 'cancelled'
    } else if (turn?.status === 'interrupted') {
      attempt.outcome = 'interrupted'
      Object.assign(task, { status: 'enqueued', is_held: !attempt.is_replaced })
    } else {
      task.status = attempt.outcome = 'failed'
      attempt.error = turn?.error ?? report?.summary ?? unsaid
    }
    return [workerEnded(sql, mission, task, attempt)]
  }

  /** Lists tell of a conversation how its last turn has ended. Where that was before the mission, the mission counts. */
  function endingFor(leader: ThreadSummary, { status, origin_turn }: Mission): Partial<ThreadSummary> {
    const isLast = leader.latest_turn_id === origin_turn && leader.latest_turn_status !== 'in_progress'
    return isLast && (status === 'failed' || status === 'completed') ? { latest_turn_status: status } : {}
  }

  /** Nobody is at work. */
  function rest(mission: Mission, at: string): NewEvent {
    mission.runner = null
    const stands = (status: Task['status']) => mission.tasks.some((task) => task.status === status)
    if (stands('enqueued')) {
      mission.status = 'paused'
      return pauses(mission)
    }
    mission.status = stands('failed') ? 'failed' : stands('cancelled') ? 'cancelled' : 'completed'
    mission.completed_at = at
    return ended(mission)
  }

  function askWhetherItGoesOn(sql: Writing, mission: Mission, at: string): NewEvent[] {
    if (mission.status !== 'paused') return []
    const { id, event } = askLater(sql, mission.thread!, [goOnQuestion(mission)], at)
    mission.question = id
    return [event]
  }

  /** Once it goes on, or is over, nobody needs to answer that any more. */
  function takeBackQuestion(sql: Writing, mission: Mission, at: string): NewEvent[] {
    if (mission.question === undefined || mission.status === 'paused') return []
    const asked = loadAsk(sql, mission.question)
    mission.question = undefined
    return asked && !asked.answer ? cancelAsks(sql, [asked], at) : []
  }

  /** Its card stands in a conversation. Where there is none it begins one, with what the mission is for. */
  function wake(sql: Writing, mission: Mission, at: string) {
    const isNew = mission.status !== 'paused'
    if (mission.thread === null) {
      const about = { title: mission.name, workspace: mission.folder, origin: { kind: 'user' } } as const
      const thread = newThread({ ...usualSetUp({ settings }), ...about }, at)
      saveThread(sql, thread)
      store.alive.sign(sql, at)
      const prompt = mission.labels.goal?.trim() || mission.name
      const turn = beginTurn(sql, thread.id, store.alive.id, { prompt, images: [] }, at)!
      Object.assign(mission, { thread: thread.id, origin_turn: turn.id })
      addEvents(sql, thread.id, [began(mission)], at)
      endTurn(sql, thread.id, turn.id, { status: 'completed', at })
    } else {
      const leader = loadThread(sql, mission.thread)
      // What its workers ask is asked there.
      if (leader?.archived) saveThread(sql, { ...leader, archived: false })
      if (isNew) {
        mission.agent_id = mission.started_at ? newId('agent') : mission.agent_id
        if (!mission.is_called) mission.origin_turn = leader?.latest_turn_id
      }
      addEvents(sql, mission.thread, [isNew ? began(mission) : goesOn(mission)], at)
    }
    Object.assign(mission, { status: 'running', runner: store.alive.id, completed_at: undefined, is_told: false })
    mission.started_at ??= at
  }

  /** What isn't done is done now. Nothing new where it is at work already, or is over. */
  async function start(id: string) {
    const known = store.read((sql) => loadMission(sql, id))
    const place = known?.workspace ?? folder
    await hideFromGit?.(place, notes).catch((error) => log(`Git tells of ${notes} in ${place}: ${String(error)}`))
    return change(id, (sql, mission, at) => {
      if (!['pending', 'queued', 'paused'].includes(mission.status)) return false
      for (const task of mission.tasks) task.is_held = false
      wake(sql, mission, at)
      return true
    })
  }

  const giveUp = (sql: Writing, task: Task, at: string) => {
    const attempt = lastAttempt(task)
    if (isAtWork(task) && attempt) {
      attempt.is_given_up = true
      return requestStop(sql, task.thread!, attempt.turn, at)
    }
    if (task.status !== 'enqueued') return false
    task.status = 'cancelled'
    return true
  }

  /** Gives up all that isn't done. Answers how many that were. */
  const stop = (id: string) =>
    change(id, (sql, mission, at) => {
      const stopped = mission.tasks.filter((task) => giveUp(sql, task, at)).length
      if (mission.thread === null || mission.status === 'pending') {
        Object.assign(mission, { status: 'cancelled', completed_at: at, updated_at: at })
      } else if (mission.status === 'paused') {
        mission.status = 'running'
      }
      return stopped
    })

  /** False from `act`: it can't be done now. */
  async function withWorker(
    worker: string,
    act: (sql: Writing, mission: Mission, task: Task, at: string) => boolean | void,
  ): Promise<'done' | 'busy' | 'gone'> {
    const found = store.read((sql) => findWorker(sql, worker))
    if (!found) return 'gone'
    const isDone = await change(found.mission.id, (sql, mission, at) => {
      const task = mission.tasks.find(({ id }) => id === found.task.id)
      // Who was there before can't be spoken to any more.
      return task && lastAttempt(task)?.id === worker ? act(sql, mission, task, at) : true
    })
    return isDone === false ? 'busy' : 'done'
  }

  /** Notes what a worker says of its task. Answers what its check has come to. */
  const report = (id: string, task: string, given: Report) =>
    change(id, (sql, mission) => {
      const attempt = lastAttempt(mission.tasks.find((one) => one.id === task)!)
      if (!attempt || attempt.outcome) return undefined
      attempt.report = given
      return findCheck(sql, attempt.turn, given)
    })

  /** Begins what an agent has called for, in its own conversation and folder. Ends with the turn, however that ends. */
  async function call({ threadId: thread, turnId, workspace, signal }: Turn, { name, agents }: Called) {
    const at = now()
    const mission: Mission = {
      ...{ id: newId('mission'), thread, folder, workspace: workspace!, status: 'pending' },
      ...{ runner: null, updated_at: at },
      ...{ name, labels: { goal: name }, workflow: { id: 'called', kind: 'parallel' }, roles: ['general'] },
      ...{ max_workers: agents.length, agent_id: newId('agent'), origin_turn: turnId, is_called: true, created_at: at },
      tasks: agents.map(({ name, brief, writable_paths }, index) => ({
        ...{ id: `agent-${index + 1}`, name, objective: brief, instructions: brief, role: 'general', writable_paths },
        ...{ status: 'enqueued', attempts: [] },
      })),
    }
    await store.write((sql) => saveMission(sql, mission))
    const end = () => {
      // What a dying Engine was at can go on later, and so can what the person has interrupted.
      const { status } = store.read((sql) => loadMission(sql, mission.id)) ?? {}
      const isAtIt = status === 'running' || status === 'pending'
      if (isAtIt && !isStopping) stop(mission.id).catch((error) => log(`${name} goes on by itself: ${String(error)}`))
    }
    if (signal.aborted) return end()
    signal.addEventListener('abort', end, { once: true })
    await start(mission.id)
  }

  async function noteTold(missions: readonly Mission[]) {
    await store.write((sql) => {
      for (const { id } of missions) {
        const mission = loadMission(sql, id)
        if (mission) saveMission(sql, { ...mission, is_told: true })
      }
    })
  }

  /** Those that a turn has sent out, as soon as all have ended, it was stopped, or the person has said something. */
  function sentOut(turn: Waiting): Promise<Mission[]> {
    const { signal } = turn
    const offs: Off[] = []
    return new Promise<Mission[]>((done) => {
      const look = () => {
        const called = store.read((sql) => calledIn(sql, turn))
        if (signal.aborted || !called.some(({ status }) => status === 'running') || turn.hasSteers()) done(called)
      }
      // How they end is told in this conversation, and so is what the person says.
      offs.push(store.changes.follow(turn.threadId, look))
      signal.addEventListener('abort', look)
      offs.push(() => signal.removeEventListener('abort', look))
      look()
    }).finally(() => {
      for (const off of offs) off()
    })
  }

  /**
   * A turn isn't over before those that it has sent out. Answers what they have reported, if its agent hasn't heard it yet;
   * null when it can end, or when the person has said something.
   */
  async function awaited(turn: Waiting) {
    const ended = (await sentOut(turn)).filter((mission) => !mission.is_told)
    if (!ended.length || turn.signal.aborted || turn.hasSteers()) return null
    await noteTold(ended)
    return `[The agents that you have sent out have ended. Look at what they did, and tell the person what came of it.\n${ended.map(overview).join('\n')}]`
  }

  return {
    start,
    call,
    report,
    noteTold,
    sentOut,
    awaited,
    stop,
    /** Ends the worker's turn; its task stays open. */
    interrupt: (worker: string) =>
      withWorker(worker, (sql, _, task, at) => {
        if (isAtWork(task)) requestStop(sql, task.thread!, lastAttempt(task)!.turn, at)
      }),
    stopWorker: (worker: string) =>
      withWorker(worker, (sql, mission, task, at) => {
        giveUp(sql, task, at)
        if (mission.status === 'paused') mission.status = 'running'
      }),
    /** A new attempt, in the same conversation. One that is under way ends first. */
    restart: (worker: string) =>
      withWorker(worker, (sql, mission, task, at) => {
        if (isAtWork(task)) {
          const attempt = lastAttempt(task)!
          attempt.is_replaced = true
          requestStop(sql, task.thread!, attempt.turn, at)
          return
        }
        // The person is talking with it.
        if (runningIn(sql, task.thread ?? '')) return false
        Object.assign(task, { status: 'enqueued', is_held: false })
        if (mission.status !== 'running') wake(sql, mission, at)
      }),
    /** What a dead Engine was at waits until somebody starts it again. */
    async recover() {
      const left = store.read(orphans)
      for (const { id } of left) {
        const take = (_: Sql, mission: Mission) => {
          mission.runner = store.alive.id
          for (const task of mission.tasks) task.is_held = true
        }
        await change(id, take, { wasCut: true })
      }
    },
    /** The person has said whether one goes on. Whoever says neither leaves it as it is. */
    async answered(question: string, [answer]: readonly Answer[]) {
      const mission = store.read((sql) => askedBy(sql, question))
      if (mission && answer?.label === goesOnLabel) await start(mission.id)
      if (mission && answer?.label === givesUpLabel) await stop(mission.id)
    },
    /** No more is begun: this Engine ends. */
    rest() {
      isStopping = true
      for (const off of followed.values()) off()
      followed.clear()
    },
  }
}
