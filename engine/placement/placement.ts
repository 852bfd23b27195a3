/**
 * Moves conversations to the cloud and back. The platform alone says where one lives, and this Engine goes by that: until it
 * knows, nobody can say anything here. So each step can be done again after whoever was at it has died, and one
 * conversation never becomes two.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import type { Placement, PlacementTarget } from '#core/engine/placements.ts'
import { read } from '#core/records/open.ts'
import type { FullCatalog } from '#engine/models/catalog.ts'
import type { ThreadSummary } from '#engine/records.ts'
import type { Settings } from '#engine/settings/settings.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { openAsks } from '#engine/threads/asks.ts'
import type { Message } from '#engine/threads/begin.ts'
import { helpersOf } from '#engine/threads/helpers.ts'
import { usualFor } from '#engine/threads/newThread.ts'
import type { Runner } from '#engine/threads/runner.ts'
import { startTurn } from '#engine/threads/startTurn.ts'
import { requestStop } from '#engine/threads/stop.ts'
import { loadThread, removeThread, runningIn } from '#engine/threads/threads.ts'
import { isBound, loadMove, type Move } from '#engine/threads/whereabouts.ts'
import { packThread, readFreight, unpackThread } from './freight.ts'
import type { AskPlatform, Told } from './platform.ts'
import { type Haulage, Parcel, Refusal } from './work.ts'

export interface PlacementNeeds {
  store: Store
  clock: Clock
  runner: Pick<Runner, 'start'>
  catalog: Pick<FullCatalog, 'forNewThreads'>
  settings: Settings
  platform: AskPlatform
  haulage: Haulage
  /** The folder that this Engine is for, and where folders are made for work that has none here. */
  folder: string
  newFolders: string
  log(line: string): void
}

/** What is known of a move beside its kind. */
interface Errand {
  /**
   * The platform is asked in this person's name for the whole move, whoever is signed in by then.
   */
  person: string
  /**
   * Comes from whoever asked for the move. Asking again with the same key gets the move that is
   * already there instead of a refusal; null never counts as the same.
   */
  key: string | null
  /** The Engine that sees to it. */
  runner: string
  to: PlacementTarget
  /** From here on it may go on there, whatever the platform answers. */
  isSent?: boolean
  /** How it stood before, if it comes back to where it was. */
  before?: 'away'
  /** Where it has come to, and what is to be said there again. */
  folder?: string
  again?: Message | null
  asked?: number
  /** How long it took. */
  seconds?: number
}

const lookMs = 1000
/** So long the platform may be away before a move is given up that hasn't begun there. */
const patienceMs = 30_000

export type Placements = ReturnType<typeof createPlacement>

export function createPlacement(needs: PlacementNeeds) {
  const { store, clock, runner, catalog, settings, platform, haulage, folder: ownFolder, newFolders, log } = needs
  // Conversations that this process is carrying right now. It lives in memory only; what outlasts
  // the process is the row in `moves`.
  const underWay = new Set<string>()
  // Once this is set, a step that fails is neither undone nor tried again: its row stays 'out' or
  // 'in', so that it can be taken up later.
  let isClosed = false
  const now = () => new Date(clock.now()).toISOString()
  /** One that damage has made unreadable is the business of whoever is signed in. */
  const errandOf = ({ kind, json }: Move): Errand =>
    readKept<Errand>(json) ?? {
      ...{ person: platform.person() ?? '', key: null, runner: '' },
      to: kind === 'in' || kind === 'home' ? { kind: 'this-mac' } : { kind: 'cloud', environment_id: '' },
    }

  // A conversation has one row, so a new move takes the place of the last one, id included. The
  // JSON is replaced as a whole: a caller has to spread the old errand into the new one, or its
  // other fields are lost.
  const save = (sql: Sql, thread: string, id: string, kind: Move['kind'], errand: Errand) =>
    sql.run(
      `insert into moves (thread, id, kind, json) values (?, ?, ?, ?)
       on conflict (thread) do update set id = excluded.id, kind = excluded.kind, json = excluded.json`,
      ...[thread, id, kind, JSON.stringify(errand)],
    )

  const secondsSince = (began: number) => Math.ceil((clock.elapsed() - began) / 1000)

  /** What others have taken there. Null as long as none has. */
  function usualSeconds(kind: 'away' | 'home'): number | null {
    // The mean of up to 20 moves of that kind, without those that have no time noted. With 10 and
    // 13 seconds it is 11.5, told as 12.
    const moves = store.read((sql) =>
      sql.all<Move>('select thread, id, kind, json from moves where kind = ? order by n desc limit 20', kind),
    )
    const known = moves.flatMap((move) => errandOf(move).seconds ?? [])
    return known.length ? Math.round(known.reduce((sum, one) => sum + one, 0) / known.length) : null
  }

  // Asking the platform ----------------------------------------------------------------------------------------------------

  const isAnswer = (told: Told | null): told is Told => told !== null && told.status < 500 && told.status !== 401
  const refusalIn = ({ status, body }: Told) =>
    status < 300 ? null : new Refusal(body?.error?.message ?? 'The platform refused it.')

  /** Until it answers, however long that takes; with `patience`, only so long. */
  async function ask(errand: Errand, method: string, path: string, body?: object, patience = Number.POSITIVE_INFINITY) {
    // Without `patience` this is infinite, so it never gets late. The time is looked at only after
    // a question without an answer, so even a short patience asks at least once. No connection, a
    // status from 500 up and a 401 all count as no answer.
    const late = clock.elapsed() + patience
    for (;;) {
      const told = await platform.ask(errand.person, method, path, body)
      if (isAnswer(told)) return told
      if (isClosed) throw new Error('The Engine ends.')
      if (clock.elapsed() > late) throw new Refusal('The cloud can’t be reached.')
      await pause(clock, lookMs)
    }
  }

  /** How it stands once the platform has done its part. */
  async function settled(errand: Errand, path: string, told: Told): Promise<Told> {
    let latest = told
    // Asks without patience: once the platform is at work on a move, giving up here could leave
    // the two sides with different views of it.
    while (latest.body?.placement?.state === 'moving') {
      await pause(clock, lookMs)
      latest = await ask(errand, 'GET', path)
    }
    return latest
  }

  async function meetingFor(errand: Errand, { body }: Told) {
    const meeting = await platform.meeting(errand.person, body.placement.repository)
    if (!meeting) throw new Refusal('You are no longer signed in.')
    return meeting
  }

  // Going there ------------------------------------------------------------------------------------------------------------

  async function leave(thread: string, { id }: Move, errand: Errand) {
    const began = clock.elapsed()
    const path = `/v1/placements/${id}`
    const known = store.read((sql) => loadThread(sql, thread))!
    const about = { thread_id: thread, title: known.title ?? known.preview ?? '', to: errand.to }
    // The id was made in `move` and is kept in the row, so doing this again after a restart speaks
    // of the same placement and doesn't open a second one. Only this first question has limited
    // patience, because nothing has been sent yet.
    let told = await ask(errand, 'PUT', path, about, patienceMs)
    const refusal = refusalIn(told)
    if (refusal) throw refusal
    // A move that is taken up again may be past this state. Then nothing is packed or sent a
    // second time, and only the outcome is waited for.
    if (told.body.placement.state === 'open') {
      // Reads the conversation when `haulage.send` calls it, not when the move began.
      const pack = () => JSON.stringify(store.read((sql) => packThread(sql, loadThread(sql, thread)!)))
      const parcel = await haulage.send(known.workspace!, await meetingFor(errand, told), pack)
      const asks = store.read((sql) => openAsks(sql, thread).length)
      // Has to be kept before the platform is told. From the POST on, the work may go on there,
      // and `undo` must then wait for the platform's word; without the mark, a failure in between
      // would give the conversation back here while it also lives there.
      await store.write((sql) => save(sql, thread, id, 'out', { ...errand, isSent: true }))
      told = await ask(errand, 'POST', `${path}/sent`, { parcel, asks })
    }
    told = await settled(errand, path, told)
    if (told.body?.placement?.state !== 'moved') throw new Refusal(told.body?.placement?.problem ?? 'It was undone.')
    // The new kind and the stop go into one write. A turn that still runs here was let through by
    // `refuseBusy` because it waits for an answer, and its prompt has travelled along to begin
    // anew there.
    await store.write((sql) => {
      save(sql, thread, id, 'away', { ...errand, seconds: secondsSince(began) })
      const running = runningIn(sql, thread)
      if (running) requestStop(sql, thread, running.turn, now())
      sql.changed(thread)
    })
  }

  // Coming back ------------------------------------------------------------------------------------------------------------

  async function comeBack(thread: string, { id }: Move, errand: Errand) {
    const began = clock.elapsed()
    const path = `/v1/placements/${id}`
    let told = await ask(errand, 'PUT', path, { thread_id: thread, to: errand.to }, patienceMs)
    const refusal = refusalIn(told)
    if (refusal) throw refusal
    told = await settled(errand, path, told)
    let arrived = errand
    if (told.body?.placement?.state === 'packed') {
      // A folder in the errand means that an earlier try has unpacked everything already, since
      // `takeIn` saves both in one write. Then only the platform still has to hear of it.
      arrived = errand.folder ? errand : await takeIn(thread, id, errand, told)
      told = await ask(errand, 'POST', `${path}/done`, { worktree: arrived.folder })
    }
    if (told.body?.placement?.state !== 'home') throw new Refusal(told.body?.placement?.problem ?? 'It was undone.')
    const asked = told.body.placement.receipt?.approvalsIssuedAgain ?? 0
    await store.write((sql) => {
      // The message leaves the row in the write that ends the move; `say` gets it from `arrived`
      // afterwards.
      save(sql, thread, id, 'home', { ...arrived, again: null, asked, seconds: secondsSince(began) })
      sql.changed(thread)
    })
    if (arrived.again) await say(thread, arrived.again)
  }

  async function takeIn(thread: string, id: string, errand: Errand, told: Told): Promise<Errand> {
    const parcel = read(Parcel, told.body.placement.parcel)
    if (!parcel) throw new Refusal('What came back can’t be read.')
    const meeting = await meetingFor(errand, told)
    const before = store.read((sql) => loadThread(sql, thread))
    // The folder where it worked before comes first, then this Engine's own. If both are the same,
    // the set keeps one, so it isn't tried twice.
    const places = [...new Set([before?.workspace, ownFolder])].filter((one) => one !== undefined)
    let taken: Awaited<ReturnType<Haulage['takeInto']>> | null = null
    // Once something is taken, `??=` doesn't call `takeBeside` again. With `/a` as the former
    // folder and `/b` as the Engine's own, `/a` is tried with true, and `/b` with false only if
    // `/a` gave null. If both give null, a free folder is used.
    for (const place of places) taken ??= await haulage.takeBeside(place, meeting, parcel, place === before?.workspace)
    taken ??= await haulage.takeInto(await haulage.freeFolder(newFolders, parcel.name), meeting, parcel, false)
    const { folder, branch, more } = taken
    const freight = readFreight(more)
    if (!freight) throw new Refusal('What came back can’t be read.')
    // There people have given it the name.
    const { title } = told.body.placement
    if (typeof title === 'string' && title) Object.assign(freight.settings, { title })
    const arrived: Errand = { ...errand, folder, again: freight.again }
    // What the person had allowed in this conversation here holds again. One that is new here gets
    // the usual rights from the settings; `unpackThread` takes none from the freight.
    const rights = before && {
      permission_posture: before.permission_posture,
      auto_approve: before.auto_approve,
    }
    // Conversation, folder and waiting message are stored together, so a restart finds all of them
    // or none. The kind stays 'in', because the platform hasn't confirmed the end yet.
    await store.write((sql) => {
      const usual = { ...usualFor(settings), ...rights } as Partial<ThreadSummary>
      const { person } = errand
      unpackThread(sql, freight, { id: thread, workspace: folder, branch, at: now(), usual, isRetold: false, person })
      save(sql, thread, id, 'in', arrived)
    })
    return arrived
  }

  /** What had waited for the person begins anew. */
  async function say(thread: string, message: Message) {
    // Stays empty if the conversation is gone or no turn was begun. Otherwise `go` is called only
    // after the write is through, so the turn never runs ahead of its own record.
    let start = () => {}
    store.enter()
    await store.write((sql) => {
      const known = loadThread(sql, thread)
      const usual = catalog.forNewThreads()
      const workspace = known?.workspace ?? null
      const started = known && startTurn(sql, known, message, { store, runner, usual, workspace }, now())
      if (started) start = started.go
    })
    start()
  }

  // One after the other ----------------------------------------------------------------------------------------------------

  async function undo(thread: string, { id, kind }: Move, errand: Errand) {
    const path = `/v1/placements/${id}`
    // Read anew, because `leave` puts `isSent` into the store and not into the `errand` that
    // `carry` passes on.
    const { isSent } = errandOf(store.read((sql) => loadMove(sql, thread))!)
    // Nothing has gone there yet, so the conversation is free here at once, without waiting for a
    // platform that may be out of reach.
    if (kind === 'out' && !isSent) void platform.ask(errand.person, 'DELETE', path)
    else {
      // Whoever gives up asks first: it may be done there.
      const told = await ask(errand, 'DELETE', path)
      const state = told.body?.placement?.state
      // The platform finished the move after all. Nothing is undone, and false makes `carry` go
      // through the same move again, which then finds it done and notes that here.
      if (state === 'moved' || state === 'home') return false
    }
    await store.write((sql) => {
      // It was away before, so it is away again, and can be fetched another time.
      if (kind === 'in' && errand.before) return save(sql, thread, id, errand.before, errand)
      // Without a `before`, `move` let it through only because this Engine didn't have the
      // conversation. What may have been unpacked since goes again.
      if (kind === 'in') return removeThread(sql, thread)
      sql.run('delete from moves where thread = ?', thread)
      sql.changed(thread)
    })
    return true
  }

  async function carry(thread: string): Promise<void> {
    // Each round starts from the stored row, so it goes on from what was last saved. Any other
    // kind than 'out' and 'in' means that there is nothing left to carry.
    const move = store.read((sql) => loadMove(sql, thread))
    if (isClosed || (move?.kind !== 'out' && move?.kind !== 'in')) return
    const errand = errandOf(move)
    try {
      await (move.kind === 'out' ? leave : comeBack)(thread, move, errand)
    } catch (error) {
      if (isClosed) return
      log(`${thread} did not move: ${error instanceof Refusal ? error.message : (error as Error).stack}`)
      if (!(await undo(thread, move, errand))) return carry(thread)
    }
  }

  // Looking and adding happen without an await in between, so two calls can't both start the same
  // conversation. If `carry` fails for good, the row keeps its kind and the name leaves the set,
  // so a later `takeOver` can start it again.
  function begin(thread: string) {
    if (underWay.has(thread)) return
    underWay.add(thread)
    void carry(thread)
      .catch((error) => isClosed || log(`${thread} is still on its way: ${error}`))
      .finally(() => underWay.delete(thread))
  }

  /** Another Engine may have died over it. */
  async function takeOver(thread: string) {
    if (underWay.has(thread)) return
    // Looks and takes in the same write. A move of this Engine's own goes on if it had stalled;
    // that of another Engine is left alone unless that one is dead.
    const isMine = await store.write((sql) => {
      const move = loadMove(sql, thread)
      if (move?.kind !== 'out' && move?.kind !== 'in') return false
      const errand = errandOf(move)
      if (errand.runner === store.alive.id) return true
      if (!store.alive.isDead(errand.runner)) return false
      store.alive.bury(errand.runner)
      store.alive.sign(sql, now())
      // Only the runner changes. The id stays, so the platform is asked about the same placement
      // as before.
      save(sql, thread, move.id, move.kind, { ...errand, runner: store.alive.id })
      return true
    })
    if (isMine) begin(thread)
  }

  // What pages ask ---------------------------------------------------------------------------------------------------------

  function refuseBusy(sql: Sql, thread: string) {
    // A turn that waits for an answer may travel, one that works may not. A helper's turn holds
    // the move back in both cases.
    const isWorking = runningIn(sql, thread) !== null && openAsks(sql, thread).length === 0
    if (isWorking || helpersOf(sql, thread).some((one) => runningIn(sql, one)))
      throw new Refusal('This session is still working. It can move as soon as that is done.')
  }

  /** Why it can't leave, in words; or what it would take along. */
  async function look(thread: string): Promise<{ pendingApprovals: number }> {
    const found = store.read((sql) => {
      const known = loadThread(sql, thread)
      if (!known) throw new Refusal('This conversation no longer exists.')
      refuseBusy(sql, thread)
      return { known, asks: openAsks(sql, thread).length }
    })
    if (found.known.executor) throw new Refusal('Another agent program works in this session, and that one stays here.')
    if (!found.known.workspace) throw new Refusal('Only sessions in a folder with git can move.')
    await haulage.check(found.known.workspace)
    return { pendingApprovals: found.asks }
  }

  const placementOf = (move: Move): Placement => {
    const { id, kind } = move
    const { to, folder = null, asked = 0 } = errandOf(move)
    const environment_id = to.kind === 'cloud' ? to.environment_id : null
    // Both directions show as 'moving' while under way; `to` tells them apart. Only 'home' has a
    // receipt.
    const state = kind === 'home' ? 'home' : kind === 'away' ? 'moved' : 'moving'
    const receipt = kind === 'home' ? { approvalsIssuedAgain: asked, worktree: folder } : null
    return { id, state, to: { kind: to.kind, environment_id, name: null }, shared: false, receipt }
  }

  async function askPlatform(thread: string): Promise<Placement | null> {
    const person = platform.person()
    const path = `/v1/placements?thread_id=${encodeURIComponent(thread)}`
    // Asked just once, unlike in `ask`, so a page doesn't hang on it. Nobody signed in, no answer
    // and any status but 200 all come out as null.
    const told = person === null ? null : await platform.ask(person, 'GET', path)
    return told?.status === 200 ? (told.body.placement ?? null) : null
  }

  return {
    async quote(thread: string, to: PlacementTarget) {
      // What would leave is judged by the store here. For the way back the platform is asked,
      // because it knows what waits there.
      if (to.kind === 'cloud') return { moves: await look(thread), seconds: usualSeconds('away') }
      const placement = await askPlatform(thread)
      if (placement?.state !== 'moved') throw new Refusal('This session isn’t in the cloud.')
      const { problem } = placement as { problem?: string | null }
      if (problem) throw new Refusal(problem)
      const pendingApprovals = Number((placement as { waiting?: number }).waiting ?? 0)
      return { moves: { pendingApprovals }, seconds: usualSeconds('home') }
    },
    async of(thread: string): Promise<Placement | null> {
      const [move, isKnown] = store.read((sql) => [loadMove(sql, thread), loadThread(sql, thread) !== null] as const)
      // Looking at a conversation also gets a stalled move going again; the answer doesn't wait
      // for that.
      if (move?.kind === 'out' || move?.kind === 'in') void takeOver(thread)
      // While it moves, and once it is home, the row here is enough. For one that is away the
      // platform is asked first, and the row answers only if that gives nothing. A conversation
      // without a row that is known here has never left or was given back, so nobody is asked.
      if (move && move.kind !== 'away') return placementOf(move)
      if (!move && isKnown) return null
      return (await askPlatform(thread)) ?? (move ? placementOf(move) : null)
    },
    async move(thread: string, to: PlacementTarget, key: string | null): Promise<Placement> {
      const person = platform.person()
      if (person === null) throw new Refusal('Sign in first.')
      const kind = to.kind === 'cloud' ? 'out' : 'in'
      const known = store.read((sql) => loadMove(sql, thread))
      if (known && key !== null && errandOf(known).key === key) return placementOf(known)
      // Done before the write, because it waits for the check of the folder, and the function
      // given to `store.write` doesn't wait. What can change meanwhile is looked at again inside.
      if (kind === 'out') await look(thread)
      store.enter()
      const move = await store.write((sql) => {
        const before = loadMove(sql, thread)
        if (kind === 'in' && !before && loadThread(sql, thread)) throw new Refusal('This session isn’t in the cloud.')
        // On the way back a missing row counts as 'away': this Engine may not know a conversation
        // that lives in the cloud.
        const isFree = kind === 'out' ? !isBound(sql, thread) : (before?.kind ?? 'away') === 'away'
        if (!isFree) throw new Refusal('This session is on its way already.')
        // Somebody may have said something since it was looked at.
        if (kind === 'out') refuseBusy(sql, thread)
        store.alive.sign(sql, now())
        const errand: Errand = {
          person,
          key,
          runner: store.alive.id,
          to,
          ...(before?.kind === 'away' && { before: 'away' }),
        }
        // Each move gets an id of its own, so the platform can't take it for an earlier one of the
        // same conversation.
        save(sql, thread, randomUUID(), kind, errand)
        sql.changed(thread)
        return loadMove(sql, thread)!
      })
      begin(thread)
      return placementOf(move)
    },
    /** Goes on with what whoever is dead has left. */
    resume() {
      // The names are enough, because `takeOver` reads each row again inside its write and decides
      // there.
      const left = store.read((sql) => sql.all<Move>("select thread from moves where kind in ('out', 'in')"))
      for (const { thread } of left) void takeOver(thread).catch((error) => log(`${thread} waits: ${error}`))
    },
    stop() {
      isClosed = true
    },
  }
}

export const newFoldersIn = (home: string) => join(home, 'Ridavuz')
