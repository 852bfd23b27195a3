/*
 * Feeds the import dialog with the host's api and the current person, and turns the template it
 * hands back into a new saved specialist. The dialog calls add after its own checks; add answers
 * null on success, which closes the dialog, or a translated text that the dialog shows as its
 * problem.
 */
import { type ReactNode, useContext } from 'react'
import type { LinkedVuzezTemplate } from '#core/templates/link.ts'
import { HostContext, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { agentChoiceFields } from '#renderer/vuzez/crew/registry.ts'
import { personIn, saveSpecialist } from '#renderer/vuzez/crew/sync.ts'
import { VuzezTemplateImportDialog } from './VuzezTemplateImportDialog.tsx'

export function ImportSpecialist({ link, onClose }: { link: string; onClose(): void }): ReactNode {
  const host = useContext(HostContext)!
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => personIn(state))
  const toasts = useToastManager()

  async function add({ name, purpose, color, instructions, agent, suggestedModel }: LinkedVuzezTemplate) {
    const view = host.getState()
    const brain = agentChoiceFields(agent, suggestedModel, view.state.engine.version ?? null)
    const one = { id: crypto.randomUUID(), name, purpose, color, instructions, ...brain }
    const outcome = await saveSpecialist(view, one, null)
    // Waiting counts as success just like done, so the dialog closes and the toast appears;
    // another outcome keeps the dialog open with the failure text.
    if (outcome !== 'done' && outcome !== 'waiting') return translate('crew.save_failed')
    toasts.add({ title: translateLive('crew.created', { name }) })
    return null
  }
  return <VuzezTemplateImportDialog {...{ api, person, link, onClose }} onImport={add} />
}
