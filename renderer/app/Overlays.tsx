/*
 * Mounts the dialogs for connecting and for a cloud key while something asks for them, and the one
 * for signing out all along. In a main window that shows settings it renders nothing.
 */
import { type ReactNode, useSyncExternalStore } from 'react'
import { useKeyAsk } from '#renderer/composer/models/cloud/keyAsk.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useConnectRequest } from '#renderer/foundation/routes/connect.ts'
import { readHash, subscribeHash } from '#renderer/foundation/routes/hash.ts'
import { SignOutHost } from '#renderer/shell/signIn/SignOutHost.tsx'
import { ConnectHost } from '#renderer/shell/slots.ts'
import type { PageKind } from './pageKind.ts'

const CloudKeyHost = lazyPart(
  async () => (await import('#renderer/composer/models/cloud/CloudKeyHost.tsx')).CloudKeyHost,
)

/**
 * Matches `#/settings`, `#/settings/models` and `#/settings?tab=1`, but not `#/settingsx`.
 */
const isSettings = (hash: string) => /^#\/settings(?:$|[/?])/.test(hash)

/** The dialogs that anything in any window can ask for. Settings show their own. */
export function Overlays({ kind }: { kind: PageKind }): ReactNode {
  const request = useConnectRequest()
  const ask = useKeyAsk()
  // Read before the return below, as hooks may not depend on a condition.
  const hash = useSyncExternalStore(subscribeHash, readHash)
  if (kind === 'main' && isSettings(hash)) return null
  return (
    <>
      {request && <ConnectHost />}
      {ask && <CloudKeyHost />}
      <SignOutHost />
    </>
  )
}
