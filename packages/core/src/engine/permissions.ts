/** What the person has always allowed in a folder: that of a window, or of the conversation that `thread_id` names. */
import { anything, lenient, orElse, orNull, record, someWords, words, wordsOrNone } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'
import { ClientKind } from './turns.ts'

export const PermissionRule = record(() => ({
  tool: words,
  command: orNull(someWords),
  path: orNull(someWords),
  action: words,
  /** Where it is kept. */
  layer: orElse(someWords, 'workspace'),
  removal_token: words,
}))
export type PermissionRule = z.infer<typeof PermissionRule>

export const PermissionRules = late(() =>
  z.union([
    /** The file that holds them can't be read. */
    record(() => ({ status: z.literal('unavailable') })),
    record(() => ({ status: z.literal('ok'), exists: anything, rules: lenient(PermissionRule) })),
  ]),
)
export type PermissionRules = z.infer<typeof PermissionRules>

const scope = { thread_id: wordsOrNone }

export const permissionLines = {
  'GET /v1/permissions/rules': { query: scope, answer: PermissionRules },
  'POST /v1/permissions/rules/remove': {
    query: scope,
    body: late(() => z.object({ token: words, client: ClientKind.optional() })),
    answer: anything,
  },
} satisfies Lines
