/** What the person has always allowed, as the Engine keeps it. */
import { useCallback, useState } from 'react'
import type { PermissionRules } from '#core/engine/permissions.ts'
import { threadScope } from '#renderer/foundation/engine/threadReads.ts'
import { ask, look } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { HOST_KIND } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useOneAtATime } from './useOneAtATime.ts'

export type RulesState = ReturnType<typeof usePermissionRules>

/** Those of the folder in which the conversation works; without one, of the window's. */
export function usePermissionRules(threadId: string | null = null) {
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  /** Undefined until it was asked for; null when there was none. */
  const [answer, setAnswer] = useState<PermissionRules | null>()
  // latest runs once, as the initial state, so all loads share one begin and can tell which of
  // them came last.
  const [begin] = useState(latest)
  const [removing, alone] = useOneAtATime()

  const load = useCallback(async () => {
    // Taken before the first await: what counts is the order in which loads were called, not the
    // order in which their scopes were found.
    const isLatest = begin()
    const found = await look(api, 'GET /v1/permissions/rules', { query: await threadScope(api, threadId) })
    // An overtaken answer is dropped, such as one for the folder of an earlier threadId.
    if (isLatest()) setAnswer(found)
  }, [api, begin, threadId])

  // The token is also the name given to alone, so `removing` tells which row is under way. A
  // second call in the meantime does nothing.
  const remove = (token: string) =>
    alone(token, async () => {
      const query = await threadScope(api, threadId)
      const body = { token, client: HOST_KIND }
      const { kind } = await ask(api, 'POST /v1/permissions/rules/remove', { query, body })
      if (kind !== 'done') return void toasts.add({ title: translateLive('permission.failed') })
      // The row goes at once, without waiting for the list to be read again; an answer that isn't
      // 'ok' stays as it is.
      setAnswer((known) =>
        known?.status === 'ok'
          ? { ...known, rules: known.rules.filter((rule) => rule.removal_token !== token) }
          : known,
      )
      void load()
    })

  return { answer, load, remove, removing }
}
