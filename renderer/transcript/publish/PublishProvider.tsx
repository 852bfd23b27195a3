/** Publishing a conversation's work as a draft pull request: asked for from the header or an agent's card, confirmed here. */
import { createContext, type ReactNode, useContext, useMemo, useRef, useState } from 'react'
import type { ConversationHandle } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { CommandOutcome, OperationKey, PullRequestView } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { canPublishDraftPr } from './rules.ts'
import { useEnvironmentHasRepository } from './slots.ts'

/** Facts about the conversation rather than the conversation itself, so that a streaming reply draws no button again. */
export interface Publishing {
  canPublish: boolean
  /** The last agent with a result. Its card has the button; without one the header has. */
  agentKey: string | null
  working: boolean
  pr: PullRequestView | null
  ask(): void
}

const PublishContext = createContext<Publishing | null>(null)

export const usePublish = (): Publishing | null => useContext(PublishContext)

/** For one conversation: another gets a provider of its own. */
export function PublishProvider({ handle, children }: { handle: ConversationHandle; children: ReactNode }): ReactNode {
  const { meta, view, commands } = handle
  const { working, published, publish } = usePublishing()
  const pr = view.pullRequest ?? published
  const canPublish = canPublishDraftPr(handle, pr, useEnvironmentHasRepository(meta.computerId ?? null))
  const agentKey = view.agents.findLast(({ result }) => result)?.key ?? null

  const [asking, setAsking] = useState(false)
  if (asking && !canPublish) setAsking(false)

  const publishing = useMemo(
    () => ({ canPublish, agentKey, working, pr, ask: () => setAsking(true) }),
    [canPublish, agentKey, working, pr],
  )

  function confirm() {
    setAsking(false)
    if (canPublish) publish((key) => commands.publish(key))
  }

  return (
    <PublishContext value={publishing}>
      {children}
      {meta.conversationId !== null && <ConfirmDialog open={asking} onOpenChange={setAsking} onConfirm={confirm} />}
    </PublishContext>
  )
}

function usePublishing() {
  const toasts = useToastManager()
  const [working, setWorking] = useState(false)
  const [published, setPublished] = useState<PullRequestView | null>(null)
  const isUnderWay = useRef(false)
  // Kept while nobody knows how a try ended: the next is then the same operation, and opens no second pull request.
  const key = useRef<OperationKey | null>(null)

  async function attempt(request: () => Promise<CommandOutcome>) {
    if (isUnderWay.current) return
    isUnderWay.current = true
    setWorking(true)
    const outcome = await request().finally(() => {
      isUnderWay.current = false
      setWorking(false)
    })
    if (['published', 'refused', 'not_allowed'].includes(outcome.kind)) key.current = null
    if (outcome.kind !== 'published') return report(outcome)
    const { repository: repo, number, url } = outcome
    setPublished({ repo, number, url, state: 'draft', title: null, headSha: null })
  }

  function report({ message, retry }: CommandOutcome) {
    const id: string = toasts.add({
      title: message ?? translate('actions.not_done'),
      actionProps: retry && {
        children: translate('action.try_again'),
        onClick() {
          toasts.close(id)
          void attempt(retry)
        },
      },
    })
  }

  const publish = (request: (key: OperationKey) => Promise<CommandOutcome>) =>
    void attempt(() => request((key.current ??= newOperationKey())))

  return { working, published, publish }
}

interface ConfirmDialogProps {
  open: boolean
  onOpenChange(open: boolean): void
  onConfirm(): void
}

const ConfirmDialog = ({ onConfirm, ...dialog }: ConfirmDialogProps) => (
  <ModalDialog
    {...dialog}
    title={translate('publish.confirm.title')}
    description={translate('publish.confirm.body')}
    closeLabel={translate('action.close')}
    actions={
      <>
        <Button data-confirm-cancel="" onClick={() => dialog.onOpenChange(false)}>
          {translate('action.cancel')}
        </Button>
        <Button variant="primary" data-publish-confirm="" onClick={onConfirm}>
          {translate('publish.confirm.go')}
        </Button>
      </>
    }
  />
)
