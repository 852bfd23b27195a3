import { copyLines, type NewThread } from '#core/engine/copies.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route, type RouteRequest, text } from '#engine/http/route.ts'
import type { ThreadSummary } from '#engine/records.ts'
import type { Writing } from '#engine/store/writer.ts'
import { beginTurn } from '#engine/threads/begin.ts'
import { compact } from '#engine/threads/compaction.ts'
import { copyThread, messageOf, turnIdsOf, withPictures } from '#engine/threads/copy.ts'
import { newId } from '#engine/threads/ids.ts'
import { keyOf, once } from '#engine/threads/operations.ts'
import { loadThread, runningIn, saveThread } from '#engine/threads/threads.ts'
import { noThread, noTurn, now, refuseWhenFull, restoreFolderOf, type ThreadNeeds } from './needs.ts'
import { readSettings, settingsFor } from './settings.ts'
import { findFolder } from './turns.ts'

interface Copying {
  sql: Writing
  source: ThreadSummary
  /** All of the source's turns, oldest first. */
  turns: string[]
  at: string
  /** Makes the new conversation of the first so many turns. */
  copy(count: number): ThreadSummary
}

/** New conversations out of an old one, which stays as it is; and making room in one. */
export function copyRoutes(needs: ThreadNeeds): Route[] {
  const { store, clock, runner, provider, workspace: openFolder } = needs
  type Asked = Pick<RouteRequest, 'body' | 'headers'> & { params: { id: string } }

  function copying({ params, ...asked }: Asked, act: (copying: Copying) => Answer<NewThread>) {
    const id = newId('thr')
    const write = (sql: Writing) => {
      const source = loadThread(sql, params.id)
      if (!source) return noThread()
      const turns = turnIdsOf(sql, source.id)
      const at = now(clock)
      const copy = (count: number) => copyThread(sql, source, id, turns.slice(0, count), at)
      return act({ sql, source, turns, at, copy })
    }
    return store.write((sql) => once(sql, 'copy', keyOf(asked), id, () => write(sql))).catch(refuseWhenFull)
  }

  /** Whose folder is gone for good can go on this way: the fork works in the open one. */
  async function fork(asked: Asked, countOf: (turns: string[]) => number) {
    await restoreFolderOf(needs, asked.params.id)
    return copying(asked, ({ sql, turns, copy }) => {
      const count = countOf(turns)
      if (count < 0) return noTurn()
      const thread = copy(count)
      if (findFolder(thread.workspace) !== false) return ok({ thread })
      const moved = { ...thread, workspace: openFolder }
      saveThread(sql, moved)
      return ok({ thread: moved })
    })
  }

  return answers(copyLines, {
    'POST /v1/threads/{id}/fork': (asked) => fork(asked, (turns) => turns.length),
    'POST /v1/threads/{id}/fork-at-turn': (asked) =>
      fork(asked, (turns) => turns.indexOf(text(asked.body.turn_id) ?? '') + 1 || -1),
    async 'POST /v1/threads/{id}/undo'(asked) {
      const turn = text(asked.body.turn_id) ?? ''
      const made = await copying(asked, ({ sql, source, turns, copy }) => {
        if (!turns.includes(turn)) return noTurn()
        return ok({ thread: copy(turns.indexOf(turn)), original_user_text: messageOf(sql, source.id, turn)?.prompt })
      })
      return store.read((sql) => withPictures(sql, made, asked.params.id, turn))
    },
    async 'POST /v1/threads/{id}/retry'(asked) {
      const { model, model_provider, model_provider_id, reasoning_effort } = asked.body
      const given = readSettings({ model, model_provider, model_provider_id, reasoning_effort })
      if (typeof given === 'string') return problem(422, 'invalid_settings', given)
      const noFolder = await restoreFolderOf(needs, asked.params.id)
      let start = () => {}
      const begin = ({ sql, source, turns, at, copy }: Copying) => {
        // `depth` counts back from the last turn. One that only made room has nothing to say again.
        let place = turns.length - 1 - Number(asked.body.depth ?? 0)
        let message = messageOf(sql, source.id, turns[place] ?? '')
        while (!message && place > 0) message = messageOf(sql, source.id, turns[--place]!)
        if (!message) return noTurn()
        const workspace = findFolder(source.workspace)
        if (workspace === false) return noFolder
        const made = copy(place)
        const { id } = made
        saveThread(sql, { ...made, ...settingsFor(made, given) } as ThreadSummary)
        store.alive.sign(sql, at)
        const turn = beginTurn(sql, id, store.alive.id, message, at)
        if (!turn) return noThread()
        // Some pages say only afterwards with which model.
        start = () => runner.start({ threadId: id, turnId: turn.id, workspace, ...message, model: null, effort: null })
        return ok<NewThread>({ thread: loadThread(sql, id), turn })
      }
      try {
        store.enter()
        const answer = await copying(asked, begin)
        start()
        return answer
      } catch (error) {
        return refuseWhenFull(error)
      }
    },
    async 'POST /v1/threads/{id}/compact'({ params: { id }, body }) {
      const makeRoom = text(body.reason)?.trim() ?? ''
      const known = store.read((sql) => loadThread(sql, id))
      if (!known) return noThread()
      const {
        model = null,
        model_provider: kind = null,
        model_provider_id: routeId = null,
        executor: program = null,
      } = known
      const isWork = await provider.makesRoom?.({ model, provider: { kind, routeId, program } })
      let start = () => {}
      const begin = (sql: Writing) => {
        const thread = loadThread(sql, id)
        if (!thread) return noThread()
        if (runningIn(sql, id)) return problem(409, 'thread_running', 'This conversation is still working.')
        const last = thread.latest_turn_id
        if (!last) return ok({ compacted: false })
        const at = now(clock)
        if (!isWork) {
          compact(sql, id, last, makeRoom, at)
          return ok({ compacted: true })
        }
        store.alive.sign(sql, at)
        const turn = beginTurn(sql, id, store.alive.id, { makeRoom }, at)
        if (!turn) return noThread()
        const workspace = findFolder(thread.workspace) || null
        const nothing = { prompt: '', images: [], model: null, effort: null }
        start = () => runner.start({ threadId: id, turnId: turn.id, workspace, ...nothing, makeRoom })
        return ok({ compacted: true, turn })
      }
      try {
        if (isWork) store.enter()
        const answer = await store.write(begin)
        start()
        return answer
      } catch (error) {
        return refuseWhenFull(error)
      }
    },
  })
}
