import { useMemo } from 'react'
import { toast } from '#renderer/composer/sending/toast.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { createThreadActions, type ThreadActions } from './threadActions.ts'

export function useThreadActions({ threadId }: { threadId: string }): ThreadActions {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const open = useApp(({ open }) => open)
  const startNew = useApp(({ startNew }) => startNew)
  const refresh = useApp(({ refresh }) => refresh)
  return useMemo(
    () => createThreadActions({ api, app: { open, startNew, refresh }, person, threadId, toast }),
    [api, open, startNew, refresh, person, threadId],
  )
}
