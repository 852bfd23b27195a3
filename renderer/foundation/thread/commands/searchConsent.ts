/** The question whether another company may carry out the agent's web searches, and which one. */
import { SearchProviderId } from '#core/engine/asks.ts'
import type { SearchConsent, SearchProvider, ThreadApproval, ThreadState } from '#renderer/foundation/thread/types.ts'
import { isRecord, lenient, read, record, wordsOrNone } from '#core/records/open.ts'
import { z } from '#core/schema.ts'

export const THIRD_PARTY_SEARCH = 'third_party_search'

const Provider = record(() => ({ id: SearchProviderId, label: z.string().optional(), keyless: z.boolean().optional() }))
const Consent = record(() => ({ version: z.literal(1), selected: wordsOrNone, providers: z.array(z.unknown()) }))

/** Only an Engine that can hear the choice gets one; every other asks for a plain yes or no. */
export function searchConsentFor(
  { searchConsentSupported, conversationId }: ThreadState,
  { approvalKind, input }: ThreadApproval,
): SearchConsent | null {
  const isAsked = searchConsentSupported && conversationId === null && approvalKind === THIRD_PARTY_SEARCH
  return isAsked ? searchConsentOf(input) : null
}

export function searchConsentOf(input: unknown): SearchConsent | null {
  const asked = isRecord(input) ? read(Consent, input[THIRD_PARTY_SEARCH]) : null
  if (!asked || !read(lenient(Provider), asked.providers)?.length) return null
  const providers = searchProvidersOf(asked.providers)
  const selected = providers.find(({ id }) => id === asked.selected)?.id ?? 'any'
  return { selected, providers }
}

/** Each once, "any" before all others. */
export function searchProvidersOf(list: unknown): SearchProvider[] {
  const known = new Map<string, SearchProvider>([['any', { id: 'any', label: 'Any', keyless: true }]])
  const seen = new Set<string>()
  for (const { id, label = '', keyless = false } of read(lenient(Provider), list) ?? []) {
    if (seen.has(id)) continue
    seen.add(id)
    const clean = label
      .replace(/[\0-\x1f\x7f]/g, '')
      .trim()
      .slice(0, 60)
    known.set(id, { id, label: clean || id, keyless })
  }
  return [...known.values()]
}

/** What an allowing answer names: nothing stands for "any". */
export const searchProviderChoice = (id: unknown): string | null => (id === 'any' ? null : read(SearchProviderId, id))

/** The setting behind the question; null for what is none. */
export const thirdPartySearchMode = (value: unknown) => read(z.enum(['ask', 'on', 'off']), value)
