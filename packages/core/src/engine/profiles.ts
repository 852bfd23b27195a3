/**
 * Ways of working that a mission's workers can take on: each a text with who they are, how they go about it, and which
 * model thinks. An Engine without them answers 404, 405 or 501.
 */
import { anything, lenient, orElse, record, someWords, words, wordsOrNone, wordsOrNull } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const EngineProfile = record(() => ({
  id: someWords,
  display_name: wordsOrNull,
  description: wordsOrNull,
  /** 'project', 'personal', 'config', 'plugin', 'claude' or 'built-in'. */
  origin: orElse(words, 'built-in'),
}))
export type EngineProfile = z.infer<typeof EngineProfile>

const document = () => ({
  id: someWords,
  /** 'fleet': a file about several, this one among them. */
  kind: z.enum(['profile', 'fleet']),
  origin: words,
  /** Null where it lies in no file. */
  path: words.nullable(),
  /** The whole document. */
  text: words,
  /** What a change of it is made to. */
  revision: z.string().regex(/^[!#-~]{1,512}$/),
  writable: z.boolean(),
  refusal_reason: wordsOrNone,
})

export const AgentProfileDocument = record(document)
export type AgentProfileDocument = z.infer<typeof AgentProfileDocument>

export const SavedAgentProfileDocument = record(() => ({
  ...document(),
  activation: record(() => ({ state: z.enum(['applied', 'saved_reload_required']), reason: wordsOrNone })),
}))
export type SavedAgentProfileDocument = z.infer<typeof SavedAgentProfileDocument>

export const profileLines = {
  'GET /v1/fleet/profiles': {
    answer: record(() => ({
      profiles: late(() => orElse(lenient(EngineProfile), [])),
      /** What couldn't be read, in words for the person. */
      load_error: wordsOrNull,
    })),
  },
  'GET /v1/fleet/profiles/{id}/document': { answer: AgentProfileDocument },
  /** With the revision as `if-match`; 412 when it is another by now. */
  'PUT /v1/fleet/profiles/{id}/document': {
    body: record(() => ({ text: words })),
    answer: SavedAgentProfileDocument,
  },
  /** Only of those that lie in the folder. */
  'DELETE /v1/fleet/profiles/{id}/document': { answer: anything },
} satisfies Lines
