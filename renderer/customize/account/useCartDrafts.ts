import { useCallback, useEffect, useRef, useState } from 'react'
import { systemClock } from '#core/clock.ts'
import type { CartDraft } from '#core/records/carts.ts'
import { isRecord } from '#core/records/open.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { askPlatform, type PlatformHost } from '#renderer/foundation/cloud/call.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { parseCartDrafts } from './carts.ts'

export interface CartDraftsNeeds {
  api: PlatformHost
  accountId: string
  installationId: string
  /** The domain that all shops are below. */
  shops: string
}

const paceMs = 3000
/** What a cart can be once it was allowed. */
const allowed = ['approved', 'executing', 'completed', 'failed']

/** `drafts`: undefined until they were read, null when that has failed. */
export function useCartDrafts({ api, accountId, installationId, shops }: CartDraftsNeeds) {
  const path = `/api/plugins/shop-cart/${encodePathSegment(installationId)}/drafts`
  const [drafts, setDrafts] = useState<CartDraft[] | null>()
  const [uncertain, setUncertain] = useState(false)
  const [deciding, setDeciding] = useState(false)
  const [begin] = useState(latest)
  const isDeciding = useRef(false)
  const isHere = useIsHere()

  const load = useCallback(async () => {
    const isLatest = begin()
    const answer = await askPlatform(api, 'GET', path, { accountId })
    const next = answer?.status === 200 ? parseCartDrafts(answer.body, shops) : null
    if (isLatest()) setDrafts(next)
    return next
  }, [api, accountId, path, shops, begin])

  useEffect(() => {
    let isOver = false
    let off = () => {}
    // Only after an answer: a new question makes the one before late, and a slow platform would never be heard.
    async function look() {
      if (!document.hidden && !isDeciding.current) await load()
      if (!isOver) off = systemClock.after(paceMs, look)
    }
    void look()
    return () => {
      isOver = true
      off()
      begin()
    }
  }, [load, begin])

  /** Counts once both the answer and the list say so, of the very same cart. */
  async function decide({ id, digest }: CartDraft, decision: 'approved' | 'denied') {
    if (isDeciding.current) return
    isDeciding.current = true
    setDeciding(true)
    setUncertain(false)
    const to = `${path}/${encodePathSegment(id)}/decision`
    const answer = await askPlatform(api, 'POST', to, { accountId, body: { decision, digest } })
    if (!isHere()) return
    const told = answer?.status === 200 && isRecord(answer.body) ? answer.body : {}
    const isAnswered = told.id === id && told.status === decision && told.digest === digest
    const now = (await load())?.find((draft) => draft.id === id && draft.digest === digest)
    const isDone = now !== undefined && (decision === 'denied' ? ['denied'] : allowed).includes(now.status)
    setUncertain(!isAnswered || !isDone)
    isDeciding.current = false
    setDeciding(false)
  }

  return { drafts, uncertain, deciding, decide, fail: () => setUncertain(true) }
}
