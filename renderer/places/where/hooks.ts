/** What lower folders ask about the cloud. */
import { useMemo } from 'react'
import type { CloudEnvironment } from '#renderer/foundation/cloud/environmentRecords.ts'
import { useComputers, usePlaces } from '#renderer/foundation/cloud/stores.ts'
import { computerStateWord } from '#renderer/foundation/cloud/words.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { useStartPlace } from './startPlace.ts'

/**
 * One shared array, because a new one from the selector at each call would look like a change to
 * the store's subscribers.
 */
const noEnvironments: readonly CloudEnvironment[] = []

/**
 * A list that isn't known comes out empty, so callers can't tell it from having no environments.
 */
export const useCloudEnvironments = () => usePlaces(({ cloud }) => cloud ?? noEnvironments)

/** Each with a word for how it is doing. */
export function useNamedComputers() {
  // Null until the list is known; the result then has no computers, and offline is handed on
  // beside it.
  const computers = useComputers((state) => state.computers)
  const offline = useComputers((state) => state.offline)
  const locale = useLocale()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the words are those of the language
  return useMemo(() => {
    const named = (computers ?? []).map((computer) => ({
      ...{ id: computer.id, name: computer.name, environmentId: computer.environment?.environmentId ?? null },
      stateWord: computerStateWord(computer),
    }))
    return { computers: named, offline }
  }, [computers, offline, locale])
}

/**
 * Names the environment that the computer belongs to, or the computer itself when that environment
 * isn't in the list. Null when the computer isn't known.
 */
export function useComputerPlace(computerId: string | null) {
  const computer = useComputers(({ computers }) => computers?.find(({ id }) => id === computerId) ?? null)
  const environments = useCloudEnvironments()
  return useMemo(() => {
    if (!computer) return null
    const { environmentId, branch } = computer.environment ?? {}
    const environment = environments.find(({ id }) => id === environmentId)?.name
    return { environment: environment ?? computer.name, branch: branch ?? null }
  }, [computer, environments])
}

/**
 * A computer that is unknown or has no environment leaves own undefined, which equals no id, so
 * the answer is false.
 */
export function useEnvironmentHasRepository(computerId: string | null): boolean {
  const own = useComputers(
    ({ computers }) => computers?.find(({ id }) => id === computerId)?.environment?.environmentId,
  )
  return useCloudEnvironments().some(({ id, repositories }) => id === own && repositories.length > 0)
}

/** A conversation that is there already and isn't shared runs here. A new one runs where it would begin. */
export function useActiveSessionInCloud() {
  const hasConversation = useApp(({ activeId }) => activeId !== null)
  const { place, environment } = useStartPlace()
  const inCloud = !hasConversation && environment !== null
  // Unknown in one case: a new conversation whose cloud place has no environment to be found, such
  // as "cloud:boat" before the list is there.
  const known = hasConversation || environment !== null || !place?.startsWith('cloud:')
  // Keeps the same object while both answers stay the same.
  return useMemo(() => ({ inCloud, known }), [inCloud, known])
}
