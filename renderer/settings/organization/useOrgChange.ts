import { useCallback, useState } from 'react'
import type { PlatformRefusal, PlatformResult } from '#renderer/foundation/cloud/call.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import type { TextValues } from '#renderer/foundation/texts/createTexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { isGone, type OrgPlace } from './client.ts'
import { useOrganization } from './context.ts'
import type { OrgWriteAnswer } from './records.ts'
import { orgRefusalText } from './words.ts'

type Change = (place: OrgPlace) => Promise<PlatformResult<OrgWriteAnswer>>

export interface OrgChange {
  /** Why the last one was refused. */
  refusal: PlatformRefusal | null
  forget(): void
  isBusy: boolean
  /**
   * Says what was done, and reads it again unless something else comes `then`. Answers whether it was done; the page shows
   * the new state by then.
   */
  change(act: Change, said: TextKey, values?: TextValues, then?: () => unknown): Promise<boolean>
}

/** One for a page or a dialog: what is refused there speaks in one place. */
export function useOrgChange(reload: () => Promise<unknown>): OrgChange {
  const { place, changed } = useOrganization() ?? {}
  const isHere = useIsHere()
  const toasts = useToastManager()
  const [refusal, setRefusal] = useState<PlatformRefusal | null>(null)
  const [running, setRunning] = useState(0)

  const change = useCallback(
    async (act: Change, said: TextKey, values?: TextValues, then: () => unknown = reload) => {
      if (!place) return false
      setRunning((count) => count + 1)
      const answer = await act(place)
      // The role is another one, or what was meant is gone: with it goes the place where this could be read.
      const isLost = !answer.ok && isGone(answer.refusal.status)
      setRefusal(answer.ok || isLost ? null : answer.refusal)
      if (!answer.ok && (isLost || !isHere())) {
        toasts.add({ title: orgRefusalText(answer.refusal), data: { tone: 'error' } })
      }
      if (isLost) changed?.()
      if (answer.ok) {
        const isRecorded = answer.value.audit !== null && answer.value.audit !== undefined
        const title = isRecorded
          ? translateLive('org.recorded', { what: translate(said, values) })
          : translateLive(said, values)
        toasts.add({ title })
        await then()
      }
      setRunning((count) => count - 1)
      return answer.ok
    },
    [place, changed, isHere, toasts, reload],
  )
  const forget = useCallback(() => setRefusal(null), [])
  return { refusal, forget, isBusy: running > 0, change }
}
