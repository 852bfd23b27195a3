/*
 * Draws the buttons that ask for a pull request, in the header and on an agent's card, from the
 * facts that `usePublish` hands down. `agentKey` decides between them: null leaves the offer to
 * the header, a key gives it to the card with that key. A click only calls `ask`; the provider
 * asks for confirmation and publishes. Without a provider neither draws anything.
 */
import { type ReactNode, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, type ButtonProps } from '#renderer/kit/button/Buttons.tsx'
import { DraftPullRequest } from '#renderer/transcript/dispatch/pieces.tsx'
import { type Publishing, usePublish } from './PublishProvider.tsx'

/**
 * The caller's props are spread first, so they can't replace the busy state or the click.
 */
const OpenButton = ({ publishing: { working, ask }, ...props }: ButtonProps & { publishing: Publishing }) => (
  <Button {...props} loading={working} data-publish-open="" onClick={ask}>
    {translate(working ? 'publish.opening' : 'publish.open')}
  </Button>
)

/** The conversation's pull request, or the way to one where no agent's card offers it. */
export function PublishHeaderButton({ running }: { running: boolean }): ReactNode {
  useLocale()
  const publishing = usePublish()
  const [confirming, setConfirming] = useState(false)
  if (!publishing) return null
  const { pr, canPublish, agentKey } = publishing
  // Comes before the other conditions: a pull request stays visible while a turn runs.
  if (pr?.url) {
    return (
      <DraftPullRequest
        pr={pr}
        url={pr.url}
        confirming={confirming}
        onConfirming={setConfirming}
        data-published-pr=""
      />
    )
  }
  return canPublish && !running && agentKey === null ? <OpenButton publishing={publishing} variant="ghost" /> : null
}

interface PublishAgentButtonProps {
  running: boolean
  agentKey: string
  primary: boolean
}

export function PublishAgentButton({ running, agentKey, primary }: PublishAgentButtonProps): ReactNode {
  const publishing = usePublish()
  if (!publishing?.canPublish || running || publishing.agentKey !== agentKey) return null
  return <OpenButton publishing={publishing} variant={primary ? 'primary' : 'ghost'} data-size="compact" />
}
