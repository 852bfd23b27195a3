/**
 * Commands that the person has started, or a page for them: they run outside the agent's sandbox, with all that the person
 * can do. Each has a key, and runs once however often it is asked for. Beside them stands what the agent has left running.
 * All of them end with their Engine, and all Engines know of them.
 */
import { type Clock, pause } from '#core/clock.ts'
import { jobRequestFingerprint, type JobRequest, trimCommand } from '#core/engine/jobFingerprint.ts'
import { createOutput, outputText, plainText } from '#engine/run/output.ts'
import type { Ended, Run } from '#engine/run/run.ts'
import type { Store } from '#engine/store/store.ts'
import type { Writing } from '#engine/store/writer.ts'
import { addEvents } from '#engine/threads/events.ts'
import { leaderOf } from '#engine/threads/helpers.ts'
import { newId } from '#engine/threads/ids.ts'
import {
  addJob,
  askToStop,
  type EndedAs,
  type Ending,
  endJob,
  endJobsOf,
  isStopping,
  jobById,
  jobByKey,
  type KeptJob,
  ofAgent,
  placeOfJobs,
  runnersOfJobs,
} from './kept.ts'
import type { RunningCommands } from './runningCommands.ts'

export interface JobsNeeds {
  store: Store
  clock: Clock
  run: Pick<Run, 'beginFreely'>
  /** The agent's own, of which some outlive their turn. */
  commands: Pick<RunningCommands, 'ofTurn'>
  log(line: string): void
}

export interface Wanted extends JobRequest {
  key: string
  /** Whether it is still what the caller takes it for; else it is noted as rejected, and never runs. */
  fits: boolean
}

interface Running {
  job: KeptJob
  /** What it has written so far. */
  written(): Pick<KeptJob, 'output' | 'errors'>
  stop(): void
}

/** Callers read what commands answer, so they get all of it. Of others somebody may want to see the end. */
const mostWritten = (purpose: JobRequest['purpose']) => (purpose === 'command' ? 4 * 1024 * 1024 : 64 * 1024)

const longestEnd = 10_000

export type Jobs = ReturnType<typeof createJobs>

export function createJobs({ store, clock, run, commands, log }: JobsNeeds) {
  const running = new Map<string, Running>()

  /** Answers the job of that key, whether it has begun by this or earlier. */
  async function start({ key, fits, ...request }: Wanted): Promise<KeptJob> {
    const fingerprint = await jobRequestFingerprint(key, request)
    const now = clock.now()
    const job: KeptJob = {
      ...{ id: newId('job'), thread: request.threadId, key, workspace: request.workspace, purpose: request.purpose },
      ...{ status: fits ? 'Running' : 'Rejected', exit_code: null, command: trimCommand(request.command), fingerprint },
      ...{ runner: fits ? store.alive.id : null, created_at: now, updated_at: now, output: '', errors: '' },
    }
    store.enter()
    const known = await store.write((sql) => {
      const before = jobByKey(sql, key)
      if (before) return before
      store.alive.sign(sql, new Date(now).toISOString())
      addJob(sql, job)
      return null
    })
    if (known) return current(known)
    if (fits) await begin(job, request)
    return current(job)
  }

  async function begin(job: KeptJob, { env, timeoutMs, purpose }: JobRequest) {
    const limit = mostWritten(purpose)
    const [output, errors] = [createOutput(limit, limit), createOutput(limit, limit)]
    const read = (one: typeof output) => {
      const text = outputText(one.read())
      // What a program reads stays as it is.
      return purpose === 'command' ? text : plainText(text)
    }
    const written = () => ({ output: read(output), errors: read(errors) })
    const posix = purpose === 'command'
    const started = await run
      .beginFreely(job.command, {
        ...{ folder: job.workspace, environment: { ...env }, posix, output, errors },
        // Those are servers, most of them.
        ...(purpose !== 'run' && { timeLimit: timeoutMs }),
      })
      .catch((error) => String(error))
    if (!started || typeof started === 'string') {
      const why = started || 'There is no POSIX shell here.'
      return settle(job.id, { status: 'Failed', exitCode: null, output: '', errors: why })
    }
    watch({ job, written, stop: started.stop }, started.ended)
  }

  /** Until it ends, and that is noted. */
  function watch({ job, written, stop }: Running, ended: Promise<Ended & { failure?: string }>) {
    running.set(job.id, { job, written, stop })
    // It was asked to end, or its conversation was deleted.
    const look = () => store.read((sql) => isStopping(sql, job.id)) === false || stop()
    const off = store.changes.follow(job.thread, look)
    look()
    void ended.then(async ({ how, exitCode, failure = '' }) => {
      const status = statusOf(how, exitCode)
      const { output, errors } = written()
      const isOwnEnd = status === 'Completed' || status === 'Failed'
      await settle(job.id, { status, exitCode: isOwnEnd ? exitCode : null, output, errors: errors + failure })
      off()
      running.delete(job.id)
    })
  }

  async function settle(id: string, ending: Ending) {
    for (let tries = 0; ; tries++) {
      try {
        return void (await store.write((sql) => endJob(sql, id, ending, clock.now())))
      } catch (error) {
        // A full disk, most likely. Pages wait for its end, so it is noted once there is room.
        if (!tries) log(`The end of a job could not be noted yet: ${String(error)}`)
        await pause(clock, 1000)
      }
    }
  }

  /** With what it has written up to now, if it runs here. */
  const current = (job: KeptJob): KeptJob => (job.runner ? { ...job, ...running.get(job.id)?.written() } : job)

  /** Ends the jobs of Engines that have died since somebody last asked. */
  async function settleDead() {
    const dead = store.read(runnersOfJobs).filter((engine) => store.alive.isDead(engine))
    if (!dead.length) return
    await store.write((sql) => {
      for (const engine of dead) endJobsOf(sql, engine, clock.now())
    })
  }

  /**
   * What the agent leaves running goes on as a job, under the name of its row. To be called in the write that ends the turn;
   * answers the names.
   */
  function leave(sql: Writing, thread: string, turn: string): ReadonlySet<string> {
    const left = commands.ofTurn(turn)
    const at = clock.now()
    for (const [id, { folder, began, command }] of left) {
      const job: KeptJob = {
        ...{ id, thread, key: id, workspace: folder, purpose: 'run', status: 'Running', exit_code: null },
        ...{ command: trimCommand(command.line), fingerprint: ofAgent, runner: store.alive.id },
        ...{ created_at: began, updated_at: at, output: '', errors: '' },
      }
      addJob(sql, job)
      const written = () => ({ output: command.output().slice(-mostWritten('run')), errors: '' })
      // After the commit. Without one it is tried again.
      queueMicrotask(() => {
        if (store.read((sql) => jobById(sql, id))) watch({ job, written, stop: command.stop }, command.ended)
      })
    }
    return new Set(left.map(([id]) => id))
  }

  return {
    start,
    leave,
    current,
    settleDead,
    place: store.read(placeOfJobs),
    runsHere: (id: string) => running.has(id),
    /** Through whichever Engine runs it. Answers the job as it is then, null when there is none. */
    async kill(thread: string, id: string): Promise<KeptJob | null> {
      const find = () => store.read((sql) => jobById(sql, id))
      const own = find()?.thread
      // Those of its workers are its own.
      if (own === undefined || ![own, store.read((sql) => leaderOf(sql, own))].includes(thread)) return null
      const here = running.get(id)
      if (here) here.stop()
      else {
        await store.write((sql) => {
          const asked = { event: 'job.stop_requested', payload: { job_id: id } }
          if (askToStop(sql, id)) addEvents(sql, own, [asked], new Date(clock.now()).toISOString())
        })
      }
      const end = clock.elapsed() + longestEnd
      for (;;) {
        const job = find()
        if (!job?.runner || clock.elapsed() > end) return job
        await pause(clock, 50)
      }
    },
    /** Whether any is at work that ends by itself. */
    get isBusy() {
      return [...running.values()].some(({ job }) => job.purpose !== 'run')
    },
    /** Ends all of them, with what they have written so far. */
    async stop() {
      const all = [...running.values()]
      for (const one of all) one.stop()
      if (!all.length) return
      await store.write((sql) => {
        for (const { job, written } of all) {
          endJob(sql, job.id, { status: 'Killed', exitCode: null, ...written() }, clock.now())
        }
      })
    },
  }
}

function statusOf(how: string, exitCode: number | null): EndedAs {
  if (how === 'time') return 'TimedOut'
  if (how === 'stopped') return 'Killed'
  return how === 'exit' && exitCode === 0 ? 'Completed' : 'Failed'
}
