import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { isUntrusted } from '#renderer/foundation/state/workspace/untrusted.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** Why nobody can be sent into this folder yet: the person hasn't been asked whether they trust it. */
export function useTrustObjection(): string | null {
  const homeFolder = useHost(({ state }) => state.homeFolder)
  const scratchFolder = useHost(({ state }) => state.scratchFolder)
  const mustAsk = useApp(
    ({ workspace, trustSkipped }) => !trustSkipped && isUntrusted(workspace, { homeFolder, scratchFolder }),
  )
  return mustAsk ? translate('trust.heading') : null
}
