import { type ReactNode, useState } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useAppInfo } from '#renderer/foundation/page/useAppInfo.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'

const McpRegistryDialog = lazyPart(async () => (await import('./McpRegistryDialog.tsx')).McpRegistryDialog)

interface McpRegistryButtonProps {
  /** A connector of this computer has come from there. Without it one can only look and copy. */
  onImported?: (() => void) | undefined
}

/** The platform searches for those who are signed in; others find the registry's own website. */
export function McpRegistryButton({ onImported }: McpRegistryButtonProps): ReactNode {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => (HOST_CAN.platform ? state.account.person?.id : undefined))
  const { registry } = useAppInfo(api)?.addresses ?? {}
  /** Whoever signs in after them hasn't asked for it. */
  const [openFor, setOpenFor] = useState<string | null>(null)
  if (!person && !registry) return null
  const open = () => (person ? setOpenFor(person) : void api.openExternal(registry!).catch(() => {}))
  return (
    <>
      <Button onClick={open}>{translate('registry.title')}</Button>
      {person && openFor === person && (
        <McpRegistryDialog
          key={person}
          {...{ api, registry, onImported }}
          accountId={person}
          onClose={() => setOpenFor(null)}
        />
      )}
    </>
  )
}
