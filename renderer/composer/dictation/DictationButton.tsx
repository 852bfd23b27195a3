/*
 * Chooses who understands the speech: the Engine where `HOST_CAN.thisComputer` holds, otherwise
 * the browser, and that only for someone signed in. Both take the same props.
 */
import type { ReactNode } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { BrowserDictation } from './BrowserDictation.tsx'
import { type DictationProps, EngineDictation } from './EngineDictation.tsx'

export function DictationButton(props: DictationProps): ReactNode {
  // Read before the branch, as a hook has to run on every render.
  const isSignedIn = useHost(({ state }) => state.account.signedIn)
  if (HOST_CAN.thisComputer) return <EngineDictation {...props} />
  return isSignedIn && <BrowserDictation {...props} />
}
