/** Going back to before a turn, together with what the agent has done to the files since. */
import { encodePathSegment } from '#core/routes/allowed.ts'
import { z } from '#core/schema.ts'
import { askEngine, type EngineHost, getEngine, readAnswer } from '#renderer/foundation/engine/requests.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'
import { read, record, someWords, words } from '#renderer/foundation/wire/fields.ts'
import { type NewThreadRef, readNewThread } from './newThreads.ts'
import { threadPath } from './requests.ts'

const wordsOrNull = words.nullable().default(null)

export const FileRewindPreview = record(() => ({
  /** The first is the turn that the rewind goes back to. */
  turn_ids: z.array(someWords).min(1),
  paths: z.array(someWords),
  summary: wordsOrNull,
}))
export type FileRewindPreview = z.infer<typeof FileRewindPreview>

export type FileRewindOutcome =
  | { kind: 'ready'; preview: FileRewindPreview }
  | { kind: 'done'; forked: NewThreadRef; summary: string | null }
  /** Uncertain: it may have been done. */
  | { kind: 'refused' | 'uncertain'; message: string | null; code: string | null }
  | { kind: 'unavailable'; message: null; code: null }

const unavailable: FileRewindOutcome = { kind: 'unavailable', message: null, code: null }

const Able = record(() => ({ capabilities: record(() => ({ thread_patch_undo_turn_id: z.literal(true) })) }))
const EngineError = record(() => ({ error: record(() => ({ code: words.optional(), message: words })) }))
const Restored = record(() => ({
  patch_result: record(() => ({ files_restored: z.boolean(), summary: wordsOrNull, snapshot_label: wordsOrNull })),
}))

/** Asked anew each time: an Engine that doesn't know of turns would take back another one. */
async function supportsFileRewind(api: EngineHost): Promise<boolean> {
  const answer = await getEngine(api, '/v1/runtime/info')
  return answer?.status === 200 && readAnswer(Able, answer) !== null
}

function failure(kind: 'refused' | 'uncertain', answer: Answer): FileRewindOutcome {
  const error = read(EngineError, answer?.body)?.error
  return { kind, message: error?.message ?? null, code: error?.code ?? null }
}

export async function previewFileRewind(api: EngineHost, threadId: string, turnId: string): Promise<FileRewindOutcome> {
  if (!(await supportsFileRewind(api))) return unavailable
  const answer = await getEngine(api, `${threadPath(threadId)}/patch-undo?turn_id=${encodePathSegment(turnId)}`)
  const preview = readAnswer(FileRewindPreview, answer)
  return preview?.turn_ids[0] === turnId ? { kind: 'ready', preview } : failure('refused', answer)
}

/** Without a preview the files stay as they are. */
export async function rewindFiles(
  api: EngineHost,
  threadId: string,
  turnId: string,
  preview: FileRewindPreview | null,
  isStillWanted: () => boolean,
): Promise<FileRewindOutcome> {
  if (!(await supportsFileRewind(api)) || !isStillWanted()) return unavailable
  const answer = await askEngine(api, {
    method: 'POST',
    path: `${threadPath(threadId)}/${preview ? 'patch-undo' : 'undo'}`,
    body: { turn_id: turnId, ...(preview && { expected_turn_ids: preview.turn_ids, expected_paths: preview.paths }) },
  })
  const forked = readNewThread(answer)
  const restored = preview && readAnswer(Restored, answer)
  if (forked && (!preview || restored)) return { kind: 'done', forked, summary: restored?.patch_result.summary ?? null }
  return failure(!answer || answer.status >= 500 || isDone(answer) ? 'uncertain' : 'refused', answer)
}
