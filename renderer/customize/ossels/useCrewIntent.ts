import { useEffect, useEffectEvent } from 'react'
import { systemClock } from '#core/clock.ts'
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { clearCustomizeIntent, useCustomizeOverlay } from '#renderer/shell/stores/customize.ts'

/** Somebody who was just made elsewhere may still be on the way here. */
const patienceMs = 400

/** Hears whom the person wants to edit who was led here; null for a new one. */
export function useCrewIntent(onEdit: (identity: VuzezIdentity | null) => void): void {
  const intent = useCustomizeOverlay(({ intent }) => intent)
  const { crew, error } = useCrew()
  const toasts = useToastManager()
  const edit = useEffectEvent(onEdit)

  useEffect(() => {
    if (!intent) return
    const giveUp = (why: 'crew.read_failed' | 'actions.not_done') => {
      clearCustomizeIntent()
      toasts.add({ title: translateLive(why) })
    }
    if (error) return giveUp('crew.read_failed')
    const wanted = intent.kind === 'edit_vuzez' ? intent.id : null
    const found = crew.ossels.find(({ id, accountAgentId }) => wanted === id || wanted === accountAgentId)
    if (wanted !== null && !found) return systemClock.after(patienceMs, () => giveUp('actions.not_done'))
    clearCustomizeIntent()
    edit(found ?? null)
  }, [intent, crew, error, toasts])
}
