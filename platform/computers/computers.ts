/**
 * Cloud computers: which there are, whose they are, and which of them run. One that nobody needs for a while stands still,
 * with all that it holds; only when somebody stops it, or too many run, does its Engine end.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import type { Person } from '#platform/account/people.ts'
import type { Store } from '#platform/store/store.ts'
import type { Waste } from '#platform/store/waste.ts'
import type { Disk, Launch, Machine } from './machine.ts'
import type { Variables } from './sandbox.ts'

/** What a computer has besides its files. */
export interface Furnished {
  variables: Variables
  project: string
}

export interface Computer {
  id: string
  owner: string
  environment: string | null
  branch: string | null
  /** 'on': it runs, or did when the platform was last heard of. */
  status: 'off' | 'on' | 'failed' | 'setup_failed'
  updatedAt: string
  stoppedAt: string | null
  awakeSeconds: number
  /** Its files are gone, and its next start makes new ones. */
  isErased: boolean
}

interface Running {
  machine: Machine
  since: number
  usedAt: number
  isAsleep: boolean
  /** Somebody wanted it to end. */
  isStopped: boolean
}

/** A file for the agent to read. */
export interface Bringable {
  id: string
  name: string
  /** Of its content, in bytes. */
  size: number
  /** Asked for only when the computer doesn't have it yet. */
  read(): Buffer
}

export type Started = 'running' | 'limit' | 'failed' | 'setup_failed' | 'gone'

export type Computers = ReturnType<typeof createComputers>

export interface ComputersNeeds {
  store: Store
  clock: Clock
  /** Null where no computer can be made. */
  launch: Launch | null
  folder: string | null
  waste: Waste
  /**
   * Makes the home of one that has none. Answers what else belongs to it; null when that fails. Where its work begins is
   * told from the folder that holds all of it.
   */
  furnish(computer: Computer, home: string, end: AbortController): Promise<Furnished | null>
  /** How many can run at once. */
  most?: number | undefined
  log(line: string): void
}

const idleMs = 600_000

export function createComputers({ store, clock, launch, folder, waste, furnish, most = 8, log }: ComputersNeeds) {
  const running = new Map<string, Running>()
  const starting = new Map<string, Promise<Started>>()
  const furnishing = new Map<string, AbortController>()
  const started = createSignal<[string, Machine]>()
  const lost = createSignal<[string]>()
  /** Work goes on there, so that it can't stand still. */
  let isBusy = (_id: string) => false
  let isClosed = false

  const read = (row: { json: string } | undefined) => (row ? (JSON.parse(row.json) as Computer) : null)
  const load = (id: string) => read(store.get('select json from computers where id = ?', id))

  function save(computer: Computer) {
    const { id, owner, environment, status } = computer
    const json = JSON.stringify({ ...computer, updatedAt: new Date(clock.now()).toISOString() })
    store.run('insert or replace into computers values (?, ?, ?, ?, ?)', id, owner, environment, status, json)
  }

  function change(id: string, fields: Partial<Computer>) {
    const computer = load(id)
    if (computer) save({ ...computer, ...fields })
  }

  const diskOf = (id: string): Disk => {
    const own = join(folder!, 'computers', id)
    return { home: join(own, 'home'), engine: join(own, 'engine'), files: join(own, 'files') }
  }

  const eraseAll = (id: string) => waste.discard(join(folder ?? '', 'computers', id))
  // The platform may have ended before all of one was gone.
  const disks = folder ? join(folder, 'computers') : ''
  if (existsSync(disks)) for (const id of readdirSync(disks)) if (!load(id)) eraseAll(id)

  /** The one that has been still for the longest makes room for others. */
  async function makeRoom() {
    if (running.size + starting.size < most) return true
    const still = [...running].filter(([, { isAsleep }]) => isAsleep).sort(([, a], [, b]) => a.usedAt - b.usedAt)[0]
    if (!still) return false
    await stop(still[0])
    return true
  }

  async function begin(id: string): Promise<Started> {
    if (!launch || !folder) return 'failed'
    if (!(await makeRoom())) return 'limit'
    const computer = load(id)
    if (!computer) return 'gone'
    const end = new AbortController()
    try {
      furnishing.set(id, end)
      const furnished = await furnish(computer, diskOf(id).home, end).finally(() => furnishing.delete(id))
      if (!furnished) {
        if (end.signal.aborted) return 'failed'
        change(id, { status: 'setup_failed' })
        return 'setup_failed'
      }
      const made = await launch(diskOf(id), furnished.variables)
      const machine = { ...made, project: join(made.project, furnished.project) }
      if (isClosed || !load(id)) {
        await machine.stop()
        return 'gone'
      }
      running.set(id, { machine, since: clock.elapsed(), usedAt: clock.elapsed(), isAsleep: false, isStopped: false })
      change(id, { status: 'on', isErased: false })
      void machine.ended.then(() => hasEnded(id, machine))
      started.tell(id, machine)
      watch()
      return 'running'
    } catch (error) {
      log(`${id}: ${error instanceof Error ? error.message : error}`)
      change(id, { status: 'failed' })
      return 'failed'
    }
  }

  function hasEnded(id: string, machine: Machine) {
    const own = running.get(id)
    if (own?.machine !== machine) return
    running.delete(id)
    // The next platform finds what has run, and looks whether it was at work.
    if (isClosed) return
    const { awakeSeconds = 0 } = load(id) ?? {}
    const stoppedAt = new Date(clock.now()).toISOString()
    const seconds = Math.round((clock.elapsed() - own.since) / 1000)
    // One that was lost may be wanted again; whoever hears of it decides.
    change(id, { status: own.isStopped ? 'off' : 'on', stoppedAt, awakeSeconds: awakeSeconds + seconds })
    if (!own.isStopped) lost.tell(id)
  }

  async function stop(id: string) {
    furnishing.get(id)?.abort()
    await starting.get(id)
    const own = running.get(id)
    if (!own) return change(id, { status: 'off' })
    own.isStopped = true
    await own.machine.stop()
    hasEnded(id, own.machine)
  }

  /** Lets those stand still that nobody needs, as long as there are any that do not. */
  let planned = false
  function watch() {
    if (planned || isClosed) return
    planned = true
    clock.after(idleMs / 10, () => {
      planned = false
      for (const [id, own] of running) {
        if (own.isAsleep || isBusy(id) || clock.elapsed() - own.usedAt < idleMs) continue
        own.isAsleep = true
        own.machine.sleep()
      }
      if ([...running.values()].some(({ isAsleep }) => !isAsleep)) watch()
    })
  }

  return {
    isOffered: launch !== null && folder !== null,
    onStarted: started.on,
    /** One has ended by itself. */
    onLost: lost.on,
    /** Told once, by whoever knows of work. */
    keepBusy(test: typeof isBusy) {
      isBusy = test
    },
    add(owner: Person, { environment = null, branch = null }: Partial<Pick<Computer, 'environment' | 'branch'>>) {
      const id = `computer-${randomUUID()}`
      const nothing = { updatedAt: '', stoppedAt: null, awakeSeconds: 0, isErased: false }
      save({ id, owner: owner.id, environment, branch, status: 'off', ...nothing })
      return id
    },
    load,
    isStarting: (id: string) => starting.has(id) || (load(id)?.status === 'on' && !running.has(id)),
    /** Nobody has stopped it. */
    isWanted: (id: string) => (load(id) ?? { status: 'off' }).status !== 'off',
    of: ({ id }: Person) =>
      store
        .all<{ json: string }>('select json from computers where owner = ? order by rowid', id)
        .map((row) => read(row)!),
    /** Those that the platform left running when it ended. */
    left: () => store.all<{ id: string }>("select id from computers where status = 'on'").map(({ id }) => id),
    leave: (id: string) => change(id, { status: 'off' }),
    /** To be asked something now: one that stands still is woken. */
    machine(id: string): Machine | null {
      const own = running.get(id)
      if (!own) return null
      own.usedAt = clock.elapsed()
      if (own.isAsleep) {
        own.isAsleep = false
        own.machine.wake()
        watch()
      }
      return own.machine
    },
    /** One that stands still goes on doing so. */
    isAsleep: (id: string) => running.get(id)?.isAsleep === true,
    /** Whoever asks meanwhile waits for the same start. */
    start(id: string): Promise<Started> {
      if (running.has(id)) return Promise.resolve('running')
      const now = starting.get(id) ?? begin(id).finally(() => starting.delete(id))
      starting.set(id, now)
      return now
    },
    stop,
    /** Gives one that runs a file to read. Answers where it lies there. */
    bring(id: string, { id: file, name, size, read }: Bringable): string {
      const own = join(diskOf(id).files, file)
      // Whoever has sent it may have called it anything.
      const plain =
        basename(name)
          .replace(/[^\p{L}\p{N} ._()-]/gu, '_')
          .replace(/^\.+/, '') || 'file'
      const path = join(own, plain)
      mkdirSync(own, { recursive: true, mode: 0o700 })
      // What a project shares is brought to each of its turns.
      if (statSync(path, { throwIfNoEntry: false })?.size !== size) writeFileSync(path, read(), { mode: 0o600 })
      return `${running.get(id)!.machine.files}/${file}/${plain}`
    },
    /** Its files are gone. What was said stays: that belongs to the conversation. */
    async erase(id: string) {
      await stop(id)
      if (folder) waste.discard(diskOf(id).home)
      change(id, { status: 'off', isErased: true })
    },
    async remove(id: string) {
      store.run('delete from computers where id = ?', id)
      await stop(id)
      eraseAll(id)
    },
    async close() {
      isClosed = true
      await Promise.all([...starting.values()])
      await Promise.all([...running.values()].map(({ machine }) => machine.stop()))
    },
  }
}
