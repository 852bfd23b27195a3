/** What may follow a slash. */
import { OperationKey } from '#core/records/fields.ts'
import { orAbsent, orNull, record, someWords, words, wordsOrNone } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const EngineCommand = record(() => {
  const flag = z.boolean().default(false).catch(false)
  return {
    name: someWords,
    aliases: z.array(words).default([]).catch([]),
    summary: orAbsent(words),
    /** 'builtin', 'extension' or 'user'. */
    kind: words.default('builtin').catch('builtin'),
    /** Of a user's command: 'prompt' when it stands for a text. */
    binding: words.default('host').catch('host'),
    hidden: flag,
    /** A built-in one is listed before a letter is typed unless this is something else than 'primary'. */
    discovery: orAbsent(words),
    show_in_empty_discovery: flag,
    takes_arguments: flag,
    composer_wants_trailing_space: flag,
    registration_id: orAbsent(words),
    shadowed_by: orAbsent(words),
    plugin_id: orNull(words),
    workspace_sourced: flag,
    /** The Engine puts the text in its place when the message arrives. */
    runtime_expands: flag,
  }
})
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
