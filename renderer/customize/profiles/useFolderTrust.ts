import { useState } from 'react'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useApp, useHost, useWorkspaceStatus } from '#renderer/foundation/state/contexts.ts'
import { isUntrusted } from '#renderer/foundation/state/workspace/untrusted.ts'

export interface FolderTrust {
  /** That of the window; null without one. */
  folder: string | null
  /** False also while nobody knows yet. */
  isTrusted: boolean
  /** The person hasn't said that they trust it. */
  mustAsk: boolean
  isBusy: boolean
  /** Answers whether it is trusted now. */
  trust(): Promise<boolean>
}

export function useFolderTrust(): FolderTrust {
  const folder = useHost(({ state }) => state.workspace)
  const homeFolder = useHost(({ state }) => state.homeFolder)
  const scratchFolder = useHost(({ state }) => state.scratchFolder)
  const isKnown = useWorkspaceStatus((info) => info !== null)
  const mustAsk = useWorkspaceStatus((info) => isUntrusted(info, { homeFolder, scratchFolder }))
  const trust = useApp(({ trust }) => trust)
  const isHere = useIsHere()
  const [isBusy, setBusy] = useState(false)
  return {
    folder,
    isTrusted: folder !== null && isKnown && !mustAsk,
    mustAsk: folder !== null && mustAsk,
    isBusy,
    async trust() {
      if (isBusy) return false
      setBusy(true)
      const isDone = await trust(true).catch(() => false)
      if (!isHere()) return false
      setBusy(false)
      return isDone
    },
  }
}
