/*
 * Draws one agent's message as an article with a byline and Markdown, inside a context menu that
 * gets the row's id and text. The same text goes through `useSpoken`, whose description and place
 * among the messages are spread onto the article for screen readers. The agent's name is built
 * first, since it is either wrapped in a tooltip or placed as it is.
 */
import { memo, type ReactNode } from 'react'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { AgentView, AgentMessageRow as Row } from '#renderer/foundation/thread/types.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { AgentName } from '#renderer/transcript/marks/marks.tsx'
import { messageMenuName, messageMenuTarget } from '#renderer/transcript/messages/messageMenu.ts'
import { type MessagePlace, useSpoken } from '#renderer/transcript/messages/spoken.ts'
import styles from './notices.module.css'

interface AgentMessageRowProps extends MessagePlace {
  row: Row
  agent: AgentView
  /**
   * Whether Tab stops here. Otherwise the article gets -1 and takes focus only from a script or a
   * click.
   */
  tabbable?: boolean
}

/** What one of the conversation's agents has written into it. */
export const AgentMessageRow = memo(function AgentMessageRow(props: AgentMessageRowProps): ReactNode {
  const { row, agent, tabbable = false } = props
  useLocale()
  const spoken = useSpoken(row.text, props)
  // The name takes focus only when there is a model to tell, because the tooltip with it has to be
  // reachable from the keyboard too.
  const tag = (
    <span className={styles.tag} tabIndex={agent.model ? 0 : undefined} data-agent-tag="">
      <AgentName agent={agent} />
    </span>
  )
  return (
    <ActionContextMenu target={messageMenuTarget(row.id, 'agent', row.text)} name={messageMenuName(row.text)}>
      <article
        tabIndex={tabbable ? 0 : -1}
        aria-label={agent.title || translate('sessions.agent')}
        {...spoken}
        className={styles.agentMessage}
        data-message-id={row.id}
        data-message-role="agent"
      >
        <div className={styles.byline}>
          {agent.model ? <Tooltip label={agent.model}>{tag}</Tooltip> : tag}
          <span>{[row.time, agent.cloud && translate('agent.cloud_label')].filter(Boolean).join(' · ')}</span>
        </div>
        <MarkdownView text={row.text} />
      </article>
    </ActionContextMenu>
  )
})
