import { isAbsolute } from 'node:path'
import type { NewThread } from '#core/engine/copies.ts'
import { threadLines } from '#core/engine/threads.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route, text } from '#engine/http/route.ts'
import type { ExecutorRecord, ThreadRecord, ThreadSummary } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import { changeThread } from '#engine/threads/changeThread.ts'
import { helpersOf } from '#engine/threads/helpers.ts'
import { newId } from '#engine/threads/ids.ts'
import { lastItemId } from '#engine/threads/items.ts'
import { newThread, usualFor } from '#engine/threads/newThread.ts'
import { keyOf, once } from '#engine/threads/operations.ts'
import { readPosture } from '#engine/threads/posture.ts'
import { loadThread, removeThread, runningIn, saveThread } from '#engine/threads/threads.ts'
import { isBound } from '#engine/threads/whereabouts.ts'
import { refuseUnknownMode } from './modes.ts'
import { noThread, now, onItsWay, refuseWhenFull, type ThreadNeeds } from './needs.ts'

const texts = [
  'title',
  'model',
  'model_provider',
  'model_provider_id',
  'mode',
  'reasoning_effort',
  'thought_level',
  'agent_preset',
  'system_prompt',
] as const
const longest = 100_000
const stillWorking = () => problem(409, 'thread_running', 'This conversation is still working.')
const mostNamed = 200

/** Itself, or one that works for it. */
const isAtWork = (sql: Sql, id: string) => [id, ...helpersOf(sql, id)].some((one) => runningIn(sql, one))

type Settings = Partial<Record<(typeof texts)[number] | 'permission_posture' | 'archived' | 'auto_approve', unknown>>

/** What a body sets; undefined clears. Answers a text for the person when a value can't be taken. */
export function readSettings(body: Record<string, unknown>): Settings | string {
  const settings: Settings = {}
  for (const name of texts) {
    const value = body[name]
    if (value === undefined) continue
    if (value !== null && (typeof value !== 'string' || value.length > longest)) return `"${name}" has to be a text.`
    settings[name] = value?.trim() ? value : undefined
  }
  // The entry of the provider before would lead to it again.
  if ('model_provider' in settings && !('model_provider_id' in settings)) settings.model_provider_id = undefined
  if (body.archived !== undefined) {
    if (typeof body.archived !== 'boolean') return '"archived" has to be true or false.'
    settings.archived = body.archived
  }
  if (body.permission_posture !== undefined) {
    const posture = readPosture(String(body.permission_posture))
    if (!posture) return `"${String(body.permission_posture).slice(0, 100)}" is no permission that the Engine knows.`
    settings.permission_posture = posture
    settings.auto_approve = posture === 'full_access'
  }
  return settings
}

/** Model and thinking are set on the agent program that works there. Levels belong to their model. */
function settingsOfProgram(settings: Settings, before: ExecutorRecord): Settings & { executor?: ExecutorRecord } {
  const { model, thought_level, ...others } = settings
  const { model: oldModel, thought_level: oldLevel, ...program } = before
  const isOtherModel = 'model' in settings
  if (!isOtherModel && !('thought_level' in settings)) return others
  const now = {
    model: isOtherModel ? text(model) : oldModel,
    thought_level: 'thought_level' in settings ? text(thought_level) : isOtherModel ? undefined : oldLevel,
  }
  const set = Object.fromEntries(Object.entries(now).filter(([, value]) => value))
  return { ...others, executor: { ...program, ...set } }
}

/** What becomes of a conversation's record with these settings. */
export const settingsFor = (thread: ThreadSummary, given: Settings) =>
  thread.executor ? settingsOfProgram(given, thread.executor) : given

export function settingRoutes(needs: ThreadNeeds): Route[] {
  const { store, clock, settings: usual, workspace: ownFolder, programs } = needs

  /** Hooks may wait for that. A conversation that is put away has ended. */
  function tellChange(before: ThreadSummary, given: Settings) {
    const mode = 'mode' in given ? text(given.mode) : before.mode
    const about = { thread: before.id, folder: before.workspace ?? null, mode }
    if (mode !== before.mode) needs.hooks?.tell('mode_change', () => ({ ...about, more: { mode } }))
    if (given.archived && !before.archived) needs.hooks?.tell('session_end', () => about)
  }

  return answers(threadLines, {
    async 'POST /v1/threads'({ body, headers }) {
      const executor = body.executor ? (programs?.executorFrom(body.executor) ?? null) : undefined
      if (executor === null) return problem(422, 'unknown_agent', 'There is no such agent program here.')
      const settings = readSettings({ ...usualFor(usual), ...body })
      if (typeof settings === 'string') return problem(422, 'invalid_settings', settings)
      const unknown = refuseUnknownMode(settings.agent_preset)
      if (unknown) return unknown
      const folder = body.workspace === undefined ? ownFolder : text(body.workspace)
      if (folder !== undefined && !isAbsolute(folder)) {
        return problem(422, 'invalid_workspace', 'A conversation needs the full path of its folder.')
      }
      const id = newId('thr')
      const vuzez_id = text(body.vuzez_id)
      return store
        .write((sql) =>
          once(sql, 'create', keyOf({ headers, body }), id, () => {
            const own = {
              id,
              ...(folder !== undefined && { workspace: folder }),
              ...(executor && { executor }),
              ...(vuzez_id && { vuzez_id }),
            }
            const thread = newThread({ ...(settings as Partial<ThreadRecord>), ...own }, now(clock))
            saveThread(sql, thread)
            return ok<NewThread>({ thread })
          }),
        )
        .catch(refuseWhenFull)
    },
    async 'PATCH /v1/threads/{id}'({ params: { id }, body }) {
      const given = readSettings(body)
      if (typeof given === 'string') return problem(422, 'invalid_settings', given)
      const unknown = refuseUnknownMode(given.agent_preset)
      if (unknown) return unknown
      const before = needs.hooks && store.read((sql) => loadThread(sql, id))
      const answer = await store.write((sql) => {
        const thread = loadThread(sql, id)
        if (!thread) return noThread()
        // What is asked there would come where nobody looks.
        if (given.archived && isBound(sql, id)) return onItsWay()
        if (given.archived && isAtWork(sql, id)) return stillWorking()
        const changed = changeThread(sql, thread, settingsFor(thread, given), now(clock))
        return ok<{ thread: ThreadSummary }>({ thread: changed })
      })
      if (answer.status === 200 && before) tellChange(before, given)
      return answer
    },
    async 'DELETE /v1/threads/{id}'({ params: { id }, body, headers }) {
      const before = needs.hooks && store.read((sql) => loadThread(sql, id))
      let gone: string[] = []
      const answer = await store.write((sql) =>
        once(sql, 'delete', keyOf({ headers, body }), '', () => {
          if (!loadThread(sql, id)) return noThread()
          if (isBound(sql, id)) return onItsWay()
          if (isAtWork(sql, id)) return stillWorking()
          gone = removeThread(sql, id)
          return ok({ deleted: true, id })
        }),
      )
      for (const one of gone) needs.threadGone?.(one)
      if (answer.status === 200 && before) tellChange(before, { archived: true })
      return answer
    },
    'POST /v1/threads/{id}/named-files'({ params: { id }, body: { paths } }) {
      const given = Array.isArray(paths) ? paths.flatMap((path) => text(path) || []) : []
      return store.write((sql) => {
        const thread = loadThread(sql, id)
        if (!thread) return noThread()
        const all = new Set([...(thread.named_files ?? []), ...given])
        saveThread(sql, { ...thread, named_files: [...all].slice(-mostNamed) })
        return ok({ ok: true })
      })
    },
    'POST /v1/threads/{id}/read'({ params: { id }, body }) {
      const item = text(body.item_id)
      return store.write((sql) => {
        const thread = loadThread(sql, id)
        if (!thread) return noThread()
        const last = lastItemId(sql, id)
        // Something newer came while the page was reading: that is still unread.
        const unread = thread.unread && item !== undefined && item !== last
        const read = item ?? last
        saveThread(sql, { ...thread, unread, ...(read ? { last_read_item_id: read } : {}) })
        return ok({ ok: true, unread })
      })
    },
  })
}
