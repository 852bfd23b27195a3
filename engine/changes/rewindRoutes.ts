/** Takes a conversation back to a message, with the files: they return, and a copy of what came before goes on from there. */
import { fileRewindLines, type NewThread } from '#core/engine/copies.ts'
import type { Clock } from '#core/clock.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route } from '#engine/http/route.ts'
import type { Store } from '#engine/store/store.ts'
import { copyThread, messageOf, turnIdsOf, withPictures } from '#engine/threads/copy.ts'
import { helpersOf } from '#engine/threads/helpers.ts'
import { newId } from '#engine/threads/ids.ts'
import { findOperation, keyOf, once } from '#engine/threads/operations.ts'
import { noThread, noTurn, now } from '#engine/threads/routes/needs.ts'
import { loadThread, runningIn } from '#engine/threads/threads.ts'
import { loadTurn, turnsOf } from '#engine/threads/turns.ts'
import { FileConflict } from '#engine/workspace/files.ts'
import { PathRefused } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { callsOf, hasDoneNothing } from './calls.ts'
import type { Changes } from './changes.ts'
import type { Copies } from './copies.ts'
import { keptBy, loadCall, saveCall } from './records.ts'
import { CopyGone, createRestore } from './restore.ts'
import { planRewind, summaryOf } from './rewind.ts'

export interface RewindNeeds {
  store: Store
  clock: Clock
  workspaces: Pick<Workspaces, 'enter' | 'files'>
  changes: Pick<Changes, 'settled'>
  copies: Copies
}

/**
 * The two comparisons in the POST and a `FileConflict` raised during the work all end in this one
 * problem code.
 */
const hasChanged = (message: string) => problem(409, 'workspace_changed_since_turn', message)

export function rewindRoutes({ store, clock, workspaces, changes, copies }: RewindNeeds): Route[] {
  const restore = createRestore({ files: workspaces.files, copies })
  // Conversations with a POST under way. A second request for the same one is refused, not queued.
  const busy = new Set<string>()

  /** All that would happen. */
  async function look(id: string, turn: string) {
    // Runs in a single store read and gives either a refusal, known by its `status`, or what was
    // found. It is a function because `look` needs it twice.
    const find = () =>
      store.read((sql) => {
        const thread = loadThread(sql, id)
        if (!thread) return noThread()
        const turns = turnIdsOf(sql, id)
        if (!turns.includes(turn)) return noTurn()
        const helpers = helpersOf(sql, id)
        // A helper that is still running blocks this as much as the conversation itself, since its
        // work would be taken back too.
        if ([id, ...helpers].some((one) => runningIn(sql, one)))
          return problem(409, 'thread_running', 'This conversation is still working.')
        if (!thread.workspace) return problem(409, 'restore_point_unavailable', 'This conversation has no folder.')
        // The named turn counts as one of those to take back: with turns t1, t2, t3 and `turn` t2,
        // `since` is t2, t3.
        const since = turns.slice(turns.indexOf(turn))
        // Who has worked for it since then, has done so for these turns.
        const begins = loadTurn(sql, id, turn)?.created_at ?? ''
        // Helpers' turns are chosen by time, not by who asked for them: the `created_at` strings
        // are compared, and a turn begun at the very same time counts. If the turn can't be
        // loaded, `begins` is empty and all their turns count.
        const theirs = helpers.flatMap((thread) =>
          turnsOf(sql, thread, []).flatMap((one) => (one.created_at >= begins ? { thread, turn: one.id } : [])),
        )
        // Each call stays paired with its record, which may be missing. `calls` below takes those
        // that have one, `unseen` looks at those that don't.
        const all = [...since.map((turn) => ({ thread: id, turn })), ...theirs]
          .flatMap(({ thread, turn }) => callsOf(sql, thread, turn).map((item) => ({ thread, turn, item })))
          .map((one) => ({ ...one, call: loadCall(sql, one.item.id) }))
        // The plan gets the calls in the order they ended, over all conversations together. One
        // that has no end is placed by when it began.
        const calls = all
          .flatMap(({ call }) => call ?? [])
          .toSorted((a, b) => (a.ended ?? a.began) - (b.ended ?? b.began))
        // Of agent programs that asked nobody older conversations kept nothing, and an Engine can die before it has.
        const unseen = all.filter(({ thread, turn, item, call }) => !call && !hasDoneNothing(sql, thread, turn, item))
        return { folder: thread.workspace, since, calls, unseen: unseen.length }
      })
    // This first look refuses early and tells which folder to enter. Its other findings are
    // dropped, because turns and records can change during the two awaits that follow.
    const first = find()
    if ('status' in first) return first
    const inside = await workspaces.enter(first.folder)
    await changes.settled(inside.root)
    const found = find()
    if ('status' in found) return found
    // A conversation that has moved elsewhere since leaves the old folder alone.
    const calls = found.calls.filter(({ folder }) => folder === inside.root)
    const plan = await planRewind(workspaces.files, inside, calls)
    // Calls without a record can't be planned for, so they are added to what the plan itself
    // counts as unknown.
    return { inside, since: found.since, plan: { ...plan, unknown: plan.unknown + found.unseen } }
  }

  /** Whoever asks may offer to leave the files alone instead. */
  async function orRefusal<Body>(work: () => Promise<Answer<Body>>): Promise<Answer<Body>> {
    // Both routes run inside this, so it also catches what `look` and `restore.all` throw. Errors
    // of other kinds are passed on as they are.
    try {
      return await work()
    } catch (error) {
      if (error instanceof CopyGone) return problem(409, 'restore_point_pruned', error.message)
      if (error instanceof FileConflict) return hasChanged(error.message)
      if (error instanceof PathRefused) return problem(409, 'restore_point_unavailable', error.message)
      throw error
    }
  }

  return answers(fileRewindLines, {
    'GET /v1/threads/{id}/patch-undo': ({ params: { id }, query }) =>
      orRefusal(async () => {
        // Without `turn_id` an empty string is looked up, which ends in the same refusal as a turn
        // that isn't there.
        const found = await look(id, query.get('turn_id') ?? '')
        if ('status' in found) return found
        const paths = found.plan.steps.map(({ path }) => path)
        // The POST expects these same `turn_ids` and `paths` back as `expected_turn_ids` and
        // `expected_paths`, so their order matters as well.
        return ok({ turn_ids: found.since, paths, summary: summaryOf(found.plan) })
      }),

    'POST /v1/threads/{id}/patch-undo': ({ params: { id }, body, headers }) =>
      orRefusal(async (): Promise<Answer<NewThread>> => {
        const key = keyOf({ headers, body })
        const turn = String(body.turn_id)
        // A request repeated with the same key gets the answer it got before. This has to come
        // before the `busy` check and the restore, or a repeat would touch the files again.
        const known = key && store.read((sql) => findOperation(sql, 'copy', key))
        // Pictures are added as the answer leaves, to a remembered one as to a new one.
        const withMessage = (made: Answer<NewThread>) => store.read((sql) => withPictures(sql, made, id, turn))
        if (known) return withMessage(known.answer as Answer<NewThread>)
        // Nothing is awaited between this check and the `add`, so two requests can't both get past
        // it.
        if (busy.has(id)) return problem(409, 'thread_running', 'This conversation is being taken back already.')
        busy.add(id)
        try {
          const found = await look(id, turn)
          if ('status' in found) return found
          const { inside, since, plan } = found
          const paths = plan.steps.map(({ path }) => path)
          // Asked again here, just before files are touched: a turn added since the GET makes
          // `since` longer than what the page saw, and nothing is restored.
          if (!isSame(since, body.expected_turn_ids)) return hasChanged('The conversation has gone on since.')
          if (!isSame(paths, body.expected_paths)) return hasChanged('Files have changed since. Look again first.')
          // The rewind gets a call id of its own. What the restored files held is kept under it,
          // and the record saved below belongs to it.
          const owner = { thread: id, call: newId('rewind') }
          // Files go first, the store second. From here on, whatever keeps the copy from being
          // made has to end in `goBack`, or the folder would be back while the conversation isn't.
          const { goBack, size } = await restore.all(inside, plan.steps, owner, plan.beside)
          const place = copies.folderOf(id, owner.call)
          const kept = size
            ? `In case you have written in them too, what the restored files held is kept in\n${place}`
            : null
          const summary = [summaryOf(plan), kept].filter(Boolean).join('\n') || null
          const made = await store
            .write((sql) => {
              const copy = newId('thr')
              return once(sql, 'copy', key, copy, (): Answer<NewThread> => {
                // Loaded again inside the write, because the conversation may have gone while
                // files were being restored.
                const source = loadThread(sql, id)
                if (!source) return noThread()
                // Saved in the same write as the copy, under the old conversation and the turn
                // that was named.
                saveCall(sql, keptBy(owner, { turn, folder: inside.root, at: clock.now(), size, steps: plan.steps }))
                const turns = turnIdsOf(sql, id)
                // The copy ends before the named turn: with t1, t2, t3 and `turn` t2 it holds only
                // t1, and with t1 it holds none. The message itself isn't copied, but handed back
                // as `original_user_text`.
                const thread = copyThread(sql, source, copy, turns.slice(0, turns.indexOf(turn)), now(clock))
                return ok({
                  thread,
                  original_user_text: messageOf(sql, id, turn)?.prompt,
                  patch_result: { files_restored: paths.length > 0, summary },
                })
              })
            })
            .catch(async (error) => {
              // The files are put back before the error goes on, so whoever gets it finds the
              // folder as it was.
              await goBack()
              throw error
            })
          // A refusal from inside the write isn't thrown, so the `catch` above doesn't see it.
          if (made.status !== 200) await goBack()
          return withMessage(made)
        } finally {
          // Also reached by the early returns and by errors. Otherwise the conversation would be
          // refused until the routes are made anew.
          busy.delete(id)
        }
      }),
  })
}

/**
 * Order counts, and whatever isn't a list differs: a request that leaves out `expected_paths` is
 * refused even when there are no paths.
 */
const isSame = (ours: readonly string[], theirs: unknown) =>
  Array.isArray(theirs) && theirs.length === ours.length && ours.every((one, at) => one === theirs[at])
