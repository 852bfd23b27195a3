/** What may follow a slash. */
import { OperationKey } from '#core/records/fields.ts'
import {
  flagOrFalse,
  listOfWords,
  orAbsent,
  orElse,
  orNull,
  record,
  someWords,
  words,
  wordsOrNone,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const EngineCommand = record(() => ({
  name: someWords,
  aliases: listOfWords,
  summary: orAbsent(words),
  /** 'builtin', 'extension' or 'user'. */
  kind: orElse(words, 'builtin'),
  /** Of a user's command: 'prompt' when it stands for a text. */
  binding: orElse(words, 'host'),
  hidden: flagOrFalse,
  /** A built-in one is listed before a letter is typed unless this is something else than 'primary'. */
  discovery: orAbsent(words),
  show_in_empty_discovery: flagOrFalse,
  takes_arguments: flagOrFalse,
  composer_wants_trailing_space: flagOrFalse,
  registration_id: orAbsent(words),
  shadowed_by: orAbsent(words),
  plugin_id: orNull(words),
  workspace_sourced: flagOrFalse,
  /** The Engine puts the text in its place when the message arrives. */
  runtime_expands: flagOrFalse,
}))
export type EngineCommand = z.infer<typeof EngineCommand>

export const commandLines = {
  'GET /v1/commands': {
    query: { thread_id: wordsOrNone },
    answer: record(() => ({ commands: z.array(EngineCommand) })),
  },
} satisfies Lines

/** For Engines that have extensions, whose commands these are. Ours has none. */
export const extensionLines = {
  'POST /v1/threads/{id}/commands': {
    body: late(() =>
      z.object({
        name: words,
        args: words,
        registration_id: words,
        operation_key: OperationKey,
        /** Where the conversation is known to work. */
        expected_workspace: words,
      }),
    ),
    answer: record(() => ({ text: words })),
  },
} satisfies Lines
