import { type ReactNode, useSyncExternalStore } from 'react'
import { useConnectRequest } from '#renderer/foundation/routes/connect.ts'
import { readHash, subscribeHash } from '#renderer/foundation/routes/hash.ts'
import { ConnectHost } from '#renderer/shell/slots.ts'
import type { PageKind } from './pageKind.ts'
import { CloudKeyHost, useKeyAsk } from './slots.ts'

const isSettings = (hash: string) => /^#\/settings(?:$|[/?])/.test(hash)

/** The dialogs that anything in any window can ask for. Settings show their own. */
export function Overlays({ kind }: { kind: PageKind }): ReactNode {
  const request = useConnectRequest()
  const ask = useKeyAsk()
  const hash = useSyncExternalStore(subscribeHash, readHash)
  if (kind === 'main' && isSettings(hash)) return null
  return (
    <>
      {request && <ConnectHost />}
      {ask && <CloudKeyHost />}
    </>
  )
}
