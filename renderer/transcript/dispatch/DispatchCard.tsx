/** An agent that this conversation started: a card while it works or is stuck, one line when it is done. */
import { memo, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { AgentExecutionFacts, hasOwnExecution } from '#renderer/content/execution/ExecutionFacts.tsx'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { AgentView, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { afterFrame } from '#renderer/kit/core/page/timing.ts'
import { ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import { ContextMenu } from '#renderer/kit/menu/Menu.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { AgentResultMenu } from '#renderer/transcript/agents/AgentResultMenu.tsx'
import { AgentSteps, ChangedFilesList, isAgentLive } from '#renderer/transcript/agents/pieces.tsx'
import { useAgentResult } from '#renderer/transcript/agents/useAgentResult.ts'
import { AgentAvatar } from '#renderer/transcript/marks/marks.tsx'
import { ProblemLine } from '#renderer/transcript/notices/ProblemLine.tsx'
import { AgentDoings, ResultActions } from './DispatchActions.tsx'
import styles from './dispatch.module.css'
import { AgentFix, AgentStatus, AgentTitle, DraftPullRequest, IssueLink } from './pieces.tsx'
import { useAgentStop } from './useAgentStop.ts'

/**
 * The module is imported dynamically, and the card renders the sheet only once sheetOpen has left
 * null.
 */
const AgentDetailSheet = lazyPart(
  async () => (await import('#renderer/transcript/agents/AgentDetailSheet.tsx')).AgentDetailSheet,
)

export interface DispatchCardProps {
  agent: AgentView
  commands: ThreadCommands
  /**
   * Holds for the person; the agent's own canStop must hold too before a stop is offered.
   */
  mayStop: boolean
}

/**
 * Since memo compares props by identity, a changed agent has to arrive as a new object to be
 * drawn.
 */
export const DispatchCard = memo(function DispatchCard(props: DispatchCardProps): ReactNode {
  const { commands, mayStop } = props
  // The value is dropped, but the call matters: translate is a plain function, and memo would
  // otherwise hold the card still when the language changes.
  useLocale()
  const toasts = useToastManager()
  const shown = useAgentResult(props.agent)
  // From here on the agent is the one the hook returns, not the prop, so card, menu and sheet all
  // describe the same one.
  const { agent } = shown
  const stop = useAgentStop(commands, agent.key)
  const canStop = mayStop && agent.canStop
  /** Null until it is first asked for. */
  const [sheetOpen, setSheetOpen] = useState<boolean | null>(null)
  // Kept here because two places raise the question: the pull request link and the menu's entry.
  const [confirming, setConfirming] = useState(false)

  // Wraps both forms, so the focus effect can look in it for whichever toggle is drawn.
  const card = useRef<HTMLElement>(null)
  // Null while the person has not toggled; the agent's state then decides. A running agent without
  // a parent run is open and folds by itself when it completes. After a press the choice wins:
  // false stays folded even if the agent becomes blocked.
  const [choice, setChoice] = useState<boolean | null>(null)
  // A worker begins folded: its mission's card tells that work is under way.
  const expanded = choice ?? ((isAgentLive(agent) && !agent.parentRunId) || agent.state === 'blocked')
  // The button that was pressed is gone; the one that undoes it takes the focus.
  useLayoutEffect(() => {
    // Without this check each card would grab the focus when it mounts. Only one of the two
    // buttons exists at a time, and a fold caused by the agent's state leaves choice alone, so it
    // moves no focus.
    if (choice !== null)
      card.current?.querySelector<HTMLElement>('[data-dispatch-hide], [data-dispatch-expand]')?.focus()
  }, [choice])

  // The result's pull request goes before the agent's own; one without an address gets no link.
  const pull = agent.result?.pr ?? agent.pr
  // Built once for both forms. Folding swaps Expanded for Compact and unmounts what was inside, so
  // state that must outlive it, such as a stop under way, is held in the card.
  const parts: FormProps = {
    agent,
    started: agent.startedFrom ?? shown.startedBy,
    doings: <AgentDoings folded={!expanded} stop={canStop ? stop : null} onOpen={() => setSheetOpen(true)} />,
    actions: <ResultActions {...shown} />,
    pullRequest: pull?.url && (
      <DraftPullRequest
        pr={agent.pr}
        url={pull.url}
        title={pull.title}
        confirming={confirming}
        onConfirming={setConfirming}
        data-draft-pr=""
      />
    ),
    // Negates what is shown, not choice: on a card that opened by itself choice is still null, and
    // the first press must give false.
    onToggle: () => setChoice(!expanded),
  }

  // The section stays mounted through a toggle, and with it the usage text and the problem line,
  // which belong to neither form.
  const region = (
    <section
      ref={card}
      aria-label={agent.heading}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: its menu opens by key as well
      tabIndex={0}
      className={expanded ? joinClasses('card', styles.card) : styles.compact}
      data-dispatch={agent.key}
      data-state={agent.state}
    >
      {expanded ? <Expanded {...parts} /> : <Compact {...parts} />}
      {agent.usageText && <p className={styles.aside}>{agent.usageText}</p>}
      <ProblemLine message={stop.problem} onRetry={stop.retry} />
    </section>
  )
  // Stopping and reviewing share their handlers with the buttons on the card, so both ways lead to
  // the same state.
  const menu = (
    <AgentResultMenu
      agent={agent}
      canStop={canStop && !stop.pending}
      onStop={stop.run}
      onReview={shown.openReview}
      // Once the menu has given the focus back.
      onOpenPr={() => afterFrame(() => setConfirming(true))}
      onCopied={() => toasts.add({ title: translate('action.copied') })}
    />
  )
  // Closing sets sheetOpen to false, not null, so the sheet stays mounted and receives
  // open={false} instead of vanishing.
  return (
    <>
      <ContextMenu menu={menu}>{region}</ContextMenu>
      {sheetOpen !== null && (
        <AgentDetailSheet
          {...{ agent, commands }}
          startedBy={shown.startedBy}
          open={sheetOpen}
          onOpenChange={setSheetOpen}
        />
      )}
    </>
  )
})

/**
 * What either form is given; neither holds state of its own.
 */
interface FormProps {
  agent: AgentView
  /** From which profile, or by whom. */
  started: string | null
  doings: ReactNode
  actions: ReactNode
  pullRequest: ReactNode
  onToggle(): void
}

/**
 * The hide button carries data-dispatch-hide, which the focus effect searches for after the card
 * was opened by hand.
 */
const Expanded = ({ agent, started, doings, actions, pullRequest, onToggle }: FormProps): ReactNode => (
  <>
    <div className={styles.head}>
      <AgentAvatar agent={agent} />
      <div className={styles.names}>
        <h3>
          <AgentTitle agent={agent} />
        </h3>
        {started && <p className={styles.aside}>{started}</p>}
      </div>
      <AgentStatus agent={agent} />
    </div>
    {hasOwnExecution(agent) && <AgentExecutionFacts agent={agent} />}
    <AgentSteps steps={agent.steps} live={isAgentLive(agent)} />
    <AgentFix agent={agent} />
    {agent.result?.changed && <ChangedFilesList changed={agent.result.changed} />}
    {pullRequest}
    <div className={styles.foot}>
      <Button variant="ghost" data-size="compact" data-dispatch-hide="" onClick={onToggle}>
        {translate('action.hide_details')}
      </Button>
      <IssueLink issue={agent.issue} />
      <span className="space" />
      {doings}
      {actions}
    </div>
  </>
)

/**
 * The whole title is the button that opens the card, marked data-dispatch-expand for the focus
 * effect. The row of links is left out when there is neither an issue nor a pull request.
 */
const Compact = ({ agent, started, doings, actions, pullRequest, onToggle }: FormProps): ReactNode => (
  <>
    <div className={styles.bar}>
      <h3>
        <button type="button" aria-expanded={false} data-dispatch-expand="" onClick={onToggle}>
          <AgentAvatar agent={agent} size={16} />
          <AgentTitle agent={agent} />
          <ChevronRightIcon size={12} />
        </button>
      </h3>
      {started && <span className="unseen">{started}</span>}
      <span className={styles.either}>
        <AgentStatus agent={agent} />
        <span className={styles.doings}>{doings}</span>
      </span>
      {actions}
    </div>
    {(agent.issue || pullRequest) && (
      <div className={styles.links}>
        <IssueLink issue={agent.issue} />
        {pullRequest}
      </div>
    )}
  </>
)
