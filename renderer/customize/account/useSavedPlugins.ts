/*
 * Reads what an account has saved and sends changes to it. `load` fills `answer` and drops a reply
 * that a newer load has overtaken. `act` sends one change, notes whether it was done and loads
 * again, so what is shown comes from the platform and isn't assumed.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { read } from '#core/records/open.ts'
import { SavedPluginsAnswer } from '#core/records/savedPlugins.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { askPlatform } from '#renderer/foundation/cloud/call.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'

const path = '/api/plugins/saved'

/** What the account holds of the catalog, and how that is changed: one thing at a time, each followed by a new look. */
export function useSavedPlugins(api: HostApi, accountId: string) {
  const [answer, setAnswer] = useState<SavedPluginsAnswer | null>(null)
  const [loading, setLoading] = useState(true)
  const [acting, setActing] = useState<string | null>(null)
  const [uncertain, setUncertain] = useState(false)
  const [begin] = useState(latest)
  const isActing = useRef(false)
  const isHere = useIsHere()

  const load = useCallback(async () => {
    const isLatest = begin()
    setLoading(true)
    const told = await askPlatform(api, 'GET', path, { accountId })
    if (!isLatest()) return
    // A failed read clears the answer, and `act` then does nothing until a later one succeeds.
    setAnswer(told?.status === 200 ? read(SavedPluginsAnswer, told.body) : null)
    setLoading(false)
  }, [api, accountId, begin])

  useEffect(() => {
    void load()
    return () => void begin()
  }, [load, begin])

  async function act(id: string, method: 'PUT' | 'DELETE', body?: object) {
    // The answer is needed for its revision, which `save` and `update` send along.
    if (!answer || loading || isActing.current) return
    isActing.current = true
    setActing(id)
    setUncertain(false)
    const told = await askPlatform(api, method, `${path}/${id}`, { accountId, ...(body && { body }) })
    if (!isHere()) return
    setUncertain(!told || !isDone(told))
    // `isActing` is held until this is over, so the next change can carry the new revision.
    await load()
    isActing.current = false
    setActing(null)
  }

  const pinnedRevision = answer?.index.revision
  return {
    ...{ answer, loading, acting, uncertain },
    refresh() {
      setUncertain(false)
      void load()
    },
    // Both this and `update` are a PUT; `expectedAbsent` marks the one that must not find an
    // entry.
    save: (id: string) => act(id, 'PUT', { pinnedRevision, expectedAbsent: true }),
    update: (id: string) => act(id, 'PUT', { pinnedRevision }),
    remove: (id: string) => act(id, 'DELETE'),
  }
}

export type SavedPlugins = ReturnType<typeof useSavedPlugins>
