/*
 * Asks before a specialist is removed, then hands the current host state and the id to the crew
 * sync. The dialog is busy while that runs, and a toast tells how it ended. An outcome of 'failed'
 * leaves the dialog open for another try; any other closes it through the owner. When it unmounts,
 * it makes sure that something still has the focus.
 */
import { type ReactNode, useContext, useEffect, useState } from 'react'
import { RemovalDialog } from '#renderer/customize/shared/RemovalDialog.tsx'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { HostContext } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { removeSpecialist } from '#renderer/vuzez/crew/sync.ts'

/** Who is away hears of it later: it is gone for the person at once. */
export function RemoveSpecialist({ one, onClose }: { one: VuzezIdentity; onClose(): void }): ReactNode {
  const host = useContext(HostContext)!
  const toasts = useToastManager()
  const [isBusy, setBusy] = useState(false)

  // Its row is gone, and with it the button that had the focus.
  useEffect(
    () => () =>
      void requestAnimationFrame(() => {
        // Waits a frame, so that an element that has received the focus by then keeps it; the page
        // title is the fallback.
        if (!focusedElement()) giveFocus(document.querySelector<HTMLElement>('[data-customize-title]'))
      }),
    [],
  )

  async function remove() {
    setBusy(true)
    const outcome = await removeSpecialist(host.getState(), one.id)
    setBusy(false)
    const isRemoved = outcome !== 'failed'
    toasts.add({ title: translateLive(isRemoved ? 'crew.removed' : 'crew.save_failed', { name: one.name }) })
    if (isRemoved) onClose()
  }
  return (
    <RemovalDialog
      title={translate('crew.remove_title', { name: one.name })}
      line={translate('crew.remove_hint')}
      label={translate('crew.remove')}
      busy={isBusy}
      onClose={onClose}
      onRemove={() => void remove()}
    />
  )
}
