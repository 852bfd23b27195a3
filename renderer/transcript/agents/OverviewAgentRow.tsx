/** An agent of the open conversation in a list beside it: what it does, what has come of it, and what can be done with it. */
import { type ReactNode, useState } from 'react'
import { LinkConfirm } from '#renderer/content/links/LinkConfirm.tsx'
import { MessageLink } from '#renderer/content/links/MessageLink.tsx'
import { useLiveClock } from '#renderer/foundation/page/useLiveClock.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { AgentView, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { afterFrame } from '#renderer/kit/core/page/timing.ts'
import { MoreIcon } from '#renderer/kit/icons/icons.ts'
import { ContextMenu, Menu } from '#renderer/kit/menu/Menu.tsx'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { AgentAvatar, AgentName, states } from '#renderer/transcript/marks/marks.tsx'
import { agentDetail } from './agentDetail.ts'
import { AgentDetailSheet } from './AgentDetailSheet.tsx'
import { AgentResultMenu, hasAgentMenu } from './AgentResultMenu.tsx'
import { AgentRow } from './AgentRow.tsx'
import { RollupPullRequestChip } from './AgentRollups.tsx'
import { PullRequestLabel } from './PullRequestLabel.tsx'
import { isAgentLive } from './pieces.tsx'
import styles from './rows.module.css'
import { reportStopOutcome, stopAgentRunOnce, useAgentStopPending } from './stops.ts'
import { useAgentResult } from './useAgentResult.ts'

interface OverviewAgentRowProps {
  agent: AgentView
  commands: ThreadCommands
  /**
   * The caller's say in it; the agent must allow stopping as well.
   */
  mayStop: boolean
}

export function OverviewAgentRow({ agent: given, commands, mayStop }: OverviewAgentRowProps): ReactNode {
  useLocale()
  // From here on the agent is the one that the hook returns, not the given one, so that the row,
  // the menu and the sheet agree.
  const { agent, startedBy, openReview } = useAgentResult(given)
  // Asks with the same commands and key that the stop below is sent with.
  const isStopping = useAgentStopPending(commands, agent.key)
  // The clock is live as long as the agent is; its time goes into the detail line.
  const now = useLiveClock(isAgentLive(agent))
  const [isOpen, setOpen] = useState(false)
  const [isConfirming, setConfirming] = useState(false)
  // State and not a ref: the row's element exists after the first render, and setting it renders
  // again, so LinkConfirm receives its anchor.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)

  // While a stop is pending the entry goes away, so it can't be chosen a second time.
  const canStop = agent.canStop && mayStop && !isStopping
  const hasMenu = hasAgentMenu(agent, canStop)
  // One element for two places: the button at the end of the row and the context menu of the whole
  // row. What is added here appears in both.
  const menu = (
    <AgentResultMenu
      agent={agent}
      canStop={canStop}
      onStop={() => void stopAgentRunOnce(commands, agent.key).then(reportStopOutcome)}
      onReview={openReview}
      // Once the menu has given the focus back.
      onOpenPr={() => afterFrame(() => setConfirming(true))}
      onCopied={() => pageToasts.add({ title: translate('action.copied') })}
    />
  )
  const more = (
    <Menu
      align="end"
      trigger={
        <IconButton
          data-size="compact"
          label={translate('action.more_for', { name: agent.title })}
          icon={<MoreIcon size={14} />}
        />
      }
    >
      {menu}
    </Menu>
  )
  // An agent without a mark is drawn as resting. The row is given the menu button when there is
  // something in the menu. The link in Outcome asks for confirmation at once, whereas the menu's
  // entry waits a frame for the focus.
  const row = (
    <AgentRow
      ref={setAnchor}
      icon={<AgentAvatar agent={agent} size={16} />}
      title={<AgentName agent={agent} />}
      state={agent.mark ? states[agent.mark] : 'resting'}
      word={agent.word}
      saysWord={agent.state === 'stopping'}
      detail={agentDetail(agent, now)}
      more={hasMenu && more}
      onOpen={() => setOpen(true)}
      data-agent-row={agent.key}
    >
      <Outcome agent={agent} openReview={openReview} onOpenPr={() => setConfirming(true)} />
    </AgentRow>
  )
  // The confirmation is there when the pull request has an address, and it serves both the menu
  // and the label in Outcome. The sheet has no trigger, since a click on the row opens it through
  // isOpen.
  return (
    <li>
      {hasMenu ? <ContextMenu menu={menu}>{row}</ContextMenu> : row}
      {agent.pr?.url && (
        <LinkConfirm href={agent.pr.url} open={isConfirming} onOpenChange={setConfirming} anchor={anchor} />
      )}
      <AgentDetailSheet {...{ agent, startedBy, commands }} open={isOpen} onOpenChange={setOpen} />
    </li>
  )
}

interface OutcomeProps {
  agent: AgentView
  /**
   * Null where no review can be opened; the button below is then left out, even if the result has
   * a primary action.
   */
  openReview: (() => void) | null
  onOpenPr(): void
}

function Outcome({ agent: { issue, result, pr }, openReview, onOpenPr }: OutcomeProps) {
  // An agent without a result gives three undefined values, and so no change, pull request or
  // button from it.
  const { changed, pr: pull, primary } = result ?? {}
  // The agent's own pull request steps in when the result names none, so that the same one isn't
  // shown twice. With both, PullRequestLabel is drawn and the chip isn't.
  const ownPull = !pull && pr?.url
  // The outer condition keeps an empty span out of the row. An issue without a title shows its
  // address.
  return (
    <>
      {(issue?.url || changed || pull || ownPull) && (
        <span className={styles.outcome}>
          {issue?.url && (
            <MessageLink href={issue.url} title={issue.title ?? undefined} className="cut">
              {issue.title || issue.url}
            </MessageLink>
          )}
          {changed?.text}
          {pull && (
            <PullRequestLabel
              pr={pr}
              fallback={{ url: pull.url, text: pull.title || translate('action.open_pr') }}
              onOpen={onOpenPr}
            />
          )}
          {ownPull && <RollupPullRequestChip pr={pr} />}
        </span>
      )}
      {primary && openReview && (
        <Button data-size="compact" onClick={openReview}>
          {primary.label}
        </Button>
      )}
    </>
  )
}
