/** What the agent has changed: shown by call, and taken back file by file. */
import type { Clock } from '#core/clock.ts'
import { type CallChanges, changeLines } from '#core/engine/git.ts'
import type { Answered } from '#core/engine/line.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route } from '#engine/http/route.ts'
import type { Store } from '#engine/store/store.ts'
import { turnIdsOf } from '#engine/threads/copy.ts'
import { newId } from '#engine/threads/ids.ts'
import { loadThread, runningIn } from '#engine/threads/threads.ts'
import { PathRefused } from '#engine/workspace/paths.ts'
import { count, createScope, refusal, type ScopeNeeds } from '#engine/workspace/scope.ts'
import { callOf, hasDoneNothing } from './calls.ts'
import type { Changes } from './changes.ts'
import type { Copies } from './copies.ts'
import { type CallRecord, isTold, keptBy, loadCall, saveCall } from './records.ts'
import { CopyGone, createRestore, wayBack } from './restore.ts'

export interface ChangeRoutesNeeds extends ScopeNeeds {
  store: Store
  clock: Clock
  changes: Pick<Changes, 'isAtWork'>
  copies: Copies
}

type Said = Answered<(typeof changeLines)['GET /v1/threads/{id}/turns/{turn}/calls/{call}/changes']>

/**
 * The most files in one answer. A page can ask for fewer with `limit`, not for more.
 */
const mostFiles = 1000

const noCall = () => problem(404, 'call_not_found', 'This conversation has no such call.')

export function changeRoutes(needs: ChangeRoutesNeeds): Route[] {
  const { store, clock, workspaces, changes, copies } = needs
  const within = createScope(needs)
  const restore = createRestore({ files: workspaces.files, copies })

  return answers(changeLines, {
    'GET /v1/diff': within(async ({ root }, { query }) => {
      const path = query.get('path') ?? ''
      // Refuses an empty path, a leading slash or backslash, a drive letter, and `..` where it is
      // a whole part of the path: `a/../b` is refused, `a..b/c` is not.
      if (!path || /^[\\/]|^[a-z]:|(^|[\\/])\.\.([\\/]|$)/i.test(path)) {
        throw new PathRefused('invalid_path', `${path || 'Nothing'} is no file of this folder.`)
      }
      const ignoresSpace = query.get('ignore_whitespace') === 'true'
      // An empty `base` is handed on as null, the same as none.
      const found = await workspaces.git.fileDiff(root, path, query.get('base') || null, ignoresSpace)
      if (found.kind === 'unavailable')
        return problem(422, 'status_unavailable', found.reason || 'Git gives no answer.')
      if (found.kind === 'none') return ok({ diff: '', untracked: true, truncated: false })
      const { diff, untracked, truncated } = found
      return ok({ diff, untracked, truncated })
    }),

    'GET /v1/threads/{id}/turns/{turn}/calls/{call}/changes'({ params, query }) {
      // All of this comes from one read, so the call, its record and whether the conversation is
      // running belong to the same moment.
      const found = store.read((sql) => {
        const item = callOf(sql, params.id, params.turn, params.call)
        if (!item) return null
        const record = loadCall(sql, params.call)
        const isHarmless = !record && hasDoneNothing(sql, params.id, params.turn, item)
        return { item, record, isHarmless, isRunning: runningIn(sql, params.id) !== null }
      })
      if (!found) return noCall()
      const { item, record, isHarmless, isRunning } = found
      const nothing = { files: [], truncated: false }
      const unknown: Said = { state: 'unavailable', reason: 'call_not_bounded', ...nothing }
      // Without a record the item's own status decides, and the order matters: a call that has yet
      // to finish is pending before anybody asks whether it did nothing.
      if (!record) {
        if (item.status === 'in_progress' || item.status === 'queued') return ok({ state: 'pending', ...nothing })
        if (isHarmless) return ok({ state: 'captured', ...nothing })
        // A file change without a record is just as unavailable, but no reason is given, since
        // `call_not_bounded` is left to the other kinds.
        return ok(item.kind === 'file_change' ? { ...unknown, reason: null } : unknown)
      }
      // A record without an end is pending only while somebody may still end it. Once the
      // conversation has stopped and the call isn't at work, the answer rests on what the record
      // holds, so a page doesn't wait forever.
      if (record.ended === null && (isRunning || changes.isAtWork(params.call)))
        return ok({ state: 'pending', ...nothing })
      if (!record.files) return ok(unknown)
      // With no `limit` this is 1000, with 50 it is 50, with 5000 it is 1000 again.
      const limit = Math.min(count(query, 'limit') ?? mostFiles, mostFiles)
      const files = filesOf(record)
      return ok({
        state: 'captured',
        files: files.slice(0, limit),
        truncated: record.truncated || files.length > limit,
      })
    },

    async 'POST /v1/threads/{id}/file-revert'({ params: { id }, body: { path, snapshot_id, expected_hash } }) {
      // The id is the call and the file's place in its record, as `filesOf` writes it. The last
      // dot divides them: `a.b.3` is place 3 of call `a.b`.
      const [, call = '', place = ''] = /^(.+)\.(\d+)$/.exec(String(snapshot_id)) ?? []
      const record = store.read((sql) => {
        // The call has to belong to a turn of this conversation, so an id from another one finds
        // nothing.
        const isHere = loadThread(sql, id) && turnIdsOf(sql, id).some((turn) => callOf(sql, id, turn, call))
        return isHere ? loadCall(sql, call) : null
      })
      const file = record?.files?.[Number(place)]
      // The path must agree with the place, so an id can't be used for another file of the same
      // call.
      if (!record || !file || file.path !== path) return noCall()
      const before = wayBack(record, file)
      // Undefined means that the old content can't be had. Null is a proper answer: there was no
      // file, and going back removes it.
      if (before === undefined)
        return problem(409, 'restore_point_pruned', `What ${path} was before is not kept any more.`)
      const now = file.change === 'deleted' ? null : file.after
      // The request must name the state that the call left behind: `absent` after a deletion,
      // otherwise the hash with its prefix.
      if (expected_hash !== hashOf(now)) return problem(409, 'file_changed', `${path} has changed since.`)
      const owner = { thread: id, call: newId('rewind') }
      // True only where the earlier right to run is known and differs: `runs` false with
      // `executable` true, say. Unknown `runs` leaves it out of the step.
      const isMode = file.runs !== undefined && file.runs !== (file.executable === true)
      const step = { path: file.path, now, before, isFound: true, ...(isMode && { isMode }) }
      // Of the folders that the call made, only those this file lies in are handed on.
      const made = record.beside?.made?.filter((folder) => file.path.startsWith(folder))
      try {
        // As with a rewind, the file is changed before the store hears of it, hence the `goBack`
        // when the write fails.
        const { goBack, size } = await restore.all(await workspaces.enter(record.folder), [step], owner, { made })
        const { turn, folder } = record
        // Going back is recorded as a call too, under the turn of the call it undoes.
        await store
          .write((sql) => saveCall(sql, keptBy(owner, { turn, folder, at: clock.now(), size, steps: [step] })))
          .catch(async (error) => {
            await goBack()
            throw error
          })
        // The place is told only where going back removed the file and something was kept of it.
        return ok({ kept: size && !before ? copies.folderOf(id, owner.call) : null })
      } catch (error) {
        if (error instanceof CopyGone) return problem(409, 'restore_point_pruned', error.message)
        return refusal(error)
      }
    },
  })
}

const hashOf = (revision: string | null) => (revision === null ? 'absent' : `sha256:${revision}`)

/**
 * `at` counts in the whole record, before untold files are dropped. If file 0 is untold, file 1
 * comes first in the list but still gets an id ending in `.1`, which the revert looks up in
 * `record.files`.
 */
const filesOf = (record: CallRecord): Answered<{ answer: typeof CallChanges }>['files'] =>
  (record.files ?? []).flatMap((file, at) => {
    if (!isTold(file)) return []
    const { path, change, added, removed, after, diff, cut } = file
    // A file that is still there but has no known hash gets no id, because a revert has to name
    // that hash.
    const canGoBack = wayBack(record, file) !== undefined && (after !== null || change === 'deleted')
    return {
      ...{ path, change, added, removed, revision: after, diff },
      restore_snapshot_id: canGoBack ? `${record.call}.${at}` : null,
      diff_truncated: cut === true || (diff === null && change !== 'deleted' && after === null),
    }
  })
