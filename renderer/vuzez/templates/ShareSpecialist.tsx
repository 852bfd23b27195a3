/*
 * Turns one identity into a template link as soon as it mounts, copies the link and then opens the
 * share dialog on it. The draft is fixed at the first render, the effect builds the link from it
 * and from the person in the host's state, and nothing is drawn until that link has arrived.
 */
import { type ReactNode, useContext, useEffect, useState } from 'react'
import { normalizeVuzezColorway } from '#core/templates/template.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { HostContext } from '#renderer/foundation/state/contexts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { personIn } from '#renderer/vuzez/crew/sync.ts'
import { buildVuzezTemplateLink } from '#renderer/vuzez/crew/templateLinks.ts'
import { VuzezTemplateShareDialog } from './VuzezTemplateShareDialog.tsx'

/** Makes a link of it, copies that, and shows what it holds. */
export function ShareSpecialist({ one, onClose }: { one: VuzezIdentity; onClose(): void }): ReactNode {
  const host = useContext(HostContext)!
  const toasts = useToastManager()
  const [link, setLink] = useState<string | null>(null)
  const [draft] = useState(() => {
    const { name, purpose, color, instructions, model, externalAgentId: agent } = one
    // An empty model falls back to the agent: model '' with agent 'x' suggests 'x'. With neither,
    // spreading a falsy value below leaves the key out altogether.
    const suggestedModel = model || agent
    return {
      ...{ name, purpose, color: normalizeVuzezColorway(color) },
      ...(instructions && { instructions }),
      ...(agent && { agent }),
      ...(suggestedModel && { suggestedModel }),
    }
  })

  useEffect(() => {
    let isOver = false
    const { api, state } = host.getState()
    void buildVuzezTemplateLink(api, draft, personIn(state)).then((link) => {
      // The link may arrive after unmounting; without this check it would still overwrite the
      // clipboard and raise a toast.
      if (isOver) return
      if (copyText(link)) toasts.add({ title: translateLive('action.copied') })
      setLink(link)
    })
    return () => {
      isOver = true
    }
  }, [host, draft, toasts])
  return link && <VuzezTemplateShareDialog {...{ draft, link, onClose }} />
}
