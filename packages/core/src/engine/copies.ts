/** New conversations that are made of an old one, which stays as it is; and making room in one. */
import {
  anything,
  lenient,
  orAbsent,
  orNull,
  record,
  someWords,
  words,
  wordsOrNone,
  wordsOrNull,
} from '#core/records/open.ts'
import { MessageImage } from '#core/records/images.ts'
import { z } from '#core/schema.ts'
import type { Lines } from './line.ts'

/** Names a conversation that has just been made. */
export const NewThread = record(() => ({
  id: orAbsent(someWords),
  /** Its record, where that comes too. */
  thread: orNull(
    record(() => ({ id: someWords, model: wordsOrNull, model_provider: wordsOrNull, model_provider_id: wordsOrNull })),
  ),
  /** What the person had written in the turn that was taken back. */
  original_user_text: wordsOrNull,
  /** The pictures that went with it. */
  original_user_images: orNull(lenient(MessageImage)),
  /** The one that has begun in it. */
  turn: anything,
  /** What became of the files that were taken back with it. */
  patch_result: orNull(record(() => ({ files_restored: z.boolean(), summary: wordsOrNone }))),
}))
export type NewThread = z.infer<typeof NewThread>

export const copyLines = {
  'POST /v1/threads/{id}/fork': { answer: NewThread },
  /** With all up to that turn, and it. */
  'POST /v1/threads/{id}/fork-at-turn': {
    body: record(() => ({ turn_id: words, operation_key: words.optional() })),
    answer: NewThread,
  },
  /** With all that came before that turn. */
  'POST /v1/threads/{id}/undo': { body: record(() => ({ turn_id: words })), answer: NewThread },
  /**
   * Says the message again that began a turn. `depth` counts back from the last one. With a model that one answers; not
   * every Engine heeds it, and the answer's record says whether this one has.
   */
  'POST /v1/threads/{id}/retry': {
    body: record(() => ({
      depth: z.int(),
      operation_key: words.optional(),
      model: wordsOrNone,
      model_provider: wordsOrNone,
      model_provider_id: wordsOrNone,
      reasoning_effort: wordsOrNone,
    })),
    answer: NewThread,
  },
  /** Has what was said so far condensed, so that the model has room for more. */
  'POST /v1/threads/{id}/compact': { body: record(() => ({ reason: words.optional() })), answer: anything },
} satisfies Lines

export const FileRewindPreview = record(() => ({
  /** The first is the turn that the rewind goes back to. */
  turn_ids: z.array(someWords).min(1),
  paths: z.array(someWords),
  summary: words.nullable().default(null),
}))
export type FileRewindPreview = z.infer<typeof FileRewindPreview>

/**
 * For Engines that can also take back what was done to the files: a turn and all after it. `paths` are those that nobody
 * else has changed since, `summary` says which stay as they are. 409 when it has become another list since the preview.
 */
export const fileRewindLines = {
  'GET /v1/threads/{id}/patch-undo': { query: { turn_id: words }, answer: FileRewindPreview },
  'POST /v1/threads/{id}/patch-undo': {
    body: record(() => ({
      turn_id: words,
      expected_turn_ids: z.array(words),
      expected_paths: z.array(words),
    })),
    answer: NewThread,
  },
} satisfies Lines
