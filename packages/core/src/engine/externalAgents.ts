/** Coding agents of other makers that are installed on this computer, and that an Engine can drive. Ours drives none. */
import { lenient, orNull, record, someWords, words, wordsOrNone, wordsOrNull } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const ExternalAgent = late(() => {
  /** What programs say of themselves can hold anything. */
  const cleanText = wordsOrNull.transform(
    (text) =>
      text
        ?.replace(/[\0-\x1f\x7f]/g, '')
        .trim()
        .slice(0, 200) || null,
  )
  const isTrue = orNull(z.literal(true)).transform((value) => value === true)
  const Transport = z.enum(['acp', 'cli'])
  return z
    .object({
      id: someWords,
      name: someWords,
      state: wordsOrNull,
      version: cleanText,
      acp: orNull(z.enum(['native', 'adapter', 'unreachable'])),
      transport: orNull(Transport),
      transports: lenient(Transport).catch([]),
      /** The person has set it up. */
      custom: isTrue,
      needs_update: isTrue,
      min_version: cleanText,
      /** Commands that the person may run. */
      upgrade: cleanText,
      login: cleanText,
      runnable: isTrue,
      depth: orNull(z.enum(['driven', 'observed'])),
      auth_status: wordsOrNull,
      reason: cleanText,
    })
    .transform(({ state, needs_update, min_version, auth_status, acp, transport, depth, ...agent }) => ({
      ...agent,
      /** It is installed. */
      found: state === 'installed',
      acp: acp ?? null,
      transport: transport ?? null,
      needsUpdate: needs_update,
      minimum: min_version,
      depth: depth ?? null,
      auth: authOf(auth_status),
    }))
})
export type ExternalAgent = z.infer<typeof ExternalAgent>

function authOf(status: string | null | undefined): 'signed_in' | 'signed_out' | 'unknown' {
  if (status === 'signed_in') return status
  return status === 'signed_out' || status === 'needs_sign_in' ? 'signed_out' : 'unknown'
}

/** A model or a level that an agent offers. */
export const AgentChoice = late(() => z.object({ value: someWords, name: someWords }))
export type AgentChoice = z.infer<typeof AgentChoice>

/** Something that can be set on an agent. */
export const AgentControl = record(() => ({
  id: words,
  kind: words,
  category: wordsOrNull,
  current: wordsOrNull,
  choices: lenient(AgentChoice).catch([]),
  unavailable: orNull(record(() => ({ code: wordsOrNull, reason: wordsOrNull }))),
}))
export type AgentControl = z.infer<typeof AgentControl>

export const externalAgentLines = {
  'GET /v1/agents/external': { answer: record(() => ({ agents: lenient(ExternalAgent) })) },
  /** As it would be in the folder `cwd`, with this model. */
  'GET /v1/agents/external/{agent}/options': {
    query: { cwd: words, model: wordsOrNone },
    answer: record(() => ({ controls: lenient(AgentControl).catch([]) })),
  },
} satisfies Lines
