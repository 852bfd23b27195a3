import { useMemo } from 'react'
import type { EngineProfile } from '#core/engine/profiles.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { type AgentProfile, agentProfileOf } from './profiles.ts'

export type AgentProfileList =
  | { state: 'loading' }
  /** `problem`: why some are missing, in the Engine's words. */
  | { state: 'ready'; profiles: AgentProfile[]; problem: string | null }
  | { state: 'blocked' }

const pollMs = 4000

/** Files can change at any time, so they are read again while somebody looks. Another `reloadKey` reads them at once. */
export function useAgentProfiles(reloadKey = 0): AgentProfileList {
  const { data, status } = usePolledEngineResource('GET /v1/fleet/profiles', {}, { poll: pollMs, seq: reloadKey })
  // The same list stays the same value.
  const text = data && JSON.stringify([data.profiles, data.load_error])
  const locale = useLocale()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the words are those of the language
  return useMemo(() => {
    if (text === null) return { state: status === null ? 'loading' : 'blocked' }
    const [profiles, problem] = JSON.parse(text) as [EngineProfile[], string | null]
    return { state: 'ready', profiles: profiles.map(agentProfileOf), problem }
  }, [text, status, locale])
}
