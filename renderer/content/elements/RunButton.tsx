/*
 * Offers a button that hands a command to the terminal and opens its pane. The conditions come in
 * two steps: the outer component asks whether a terminal pane can exist here, and only then does
 * the inner one look at the host and the conversation.
 */
import { type ReactNode, useContext } from 'react'
import { hasWorkPane, useActiveSessionInCloud } from '#renderer/content/slots.ts'
import { isPaneAvailable, useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { PaneContext, useHost, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PlayIcon } from '#renderer/kit/icons/icons.ts'
import { handToTerminal } from '#renderer/shell/stores/shellCommand.ts'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'

/** Only where a terminal opens at once: a command that nobody takes would wait, and run at some later time. */
export function RunButton({ command }: { command: string }): ReactNode {
  const isInWindow = useContext(PaneContext) !== null
  const layout = useInterfaceLayout()
  return isInWindow && hasWorkPane('terminal') && isPaneAvailable('terminal', layout) && <Run command={command} />
}

function Run({ command }: { command: string }) {
  const openPane = useOpenPane()
  const hasTerminals = useHost(({ api }) => api.terminal !== undefined)
  const isShared = useConversationPart(({ state }) => state.conversationId !== null)
  const { inCloud, known } = useActiveSessionInCloud()
  // While it isn't known whether the session runs in the cloud, the button stays away rather than
  // appear and vanish.
  if (!hasTerminals || isShared || inCloud || !known) return null

  function run() {
    // The command is left in the store before the pane opens, so that it is already there when the
    // terminal looks for it.
    handToTerminal(command)
    openWorkPane(openPane, 'terminal')
  }
  return (
    <IconButton
      label={translate('code.run')}
      icon={<PlayIcon size={14} />}
      data-size="compact"
      data-code-run={command}
      onClick={run}
    />
  )
}
