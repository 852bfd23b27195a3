/** What an agent's card shows both folded and open. */
import { useLiveClock } from '#renderer/foundation/page/useLiveClock.ts'
import { type ReactNode, useState } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { LinkConfirm } from '#renderer/content/links/LinkConfirm.tsx'
import { MessageLink } from '#renderer/content/links/MessageLink.tsx'
import { formatDuration } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { agentElapsedMs } from '#renderer/foundation/thread/agentView.ts'
import type { AgentView, PullRequestView } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SheetDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { PullRequestLabel } from '#renderer/transcript/agents/PullRequestLabel.tsx'
import { isAgentLive } from '#renderer/transcript/agents/pieces.tsx'
import { MarkStatusLine, useAgentIdentity } from '#renderer/transcript/marks/marks.tsx'
import styles from './dispatch.module.css'
import { issueKeyOf } from './issueKey.ts'

/** Who it is, and fainter what it does. */
export function AgentTitle({ agent }: { agent: AgentView }): ReactNode {
  // Without an identity the first part of the title serves as the name: "Tests · lost chunks"
  // gives "Tests" and a fainter "lost chunks". With one, its name leads and the whole title
  // follows fainter.
  const identity = useAgentIdentity(agent)
  const parts = agent.title.split(' · ')
  const [name, ...rest] = identity ? [identity.name, ...parts] : parts
  return (
    <bdi className="cut" title={agent.title}>
      {name}
      {rest.length > 0 && <span className={styles.muted}> · {rest.join(' · ')}</span>}
    </bdi>
  )
}

/**
 * Running and ready agents get a mark and a time, with the caption handed to the mark as its word;
 * other states spell the caption out.
 */
export function AgentStatus({ agent }: { agent: AgentView }): ReactNode {
  const { state, mark, startedAt, caption } = agent
  // The clock is asked to run only for a live agent with a known start, since nothing else has a
  // time that grows.
  const now = useLiveClock(isAgentLive(agent) && startedAt !== null)
  if (state !== 'running' && state !== 'ready') {
    return <MarkStatusLine mark={mark} word={<span title={caption}>{caption}</span>} className={styles.caption} />
  }
  // Null when there is no duration to tell; zero is still shown, hence the explicit comparison
  // below.
  const elapsed = agentElapsedMs(agent, now)
  return (
    <span className={styles.status}>
      <StatusLine state={state} word={caption} markOnly size={12} />
      {elapsed !== null && <time>{formatDuration(elapsed)}</time>}
    </span>
  )
}

export function IssueLink({ issue }: Pick<AgentView, 'issue'>): ReactNode {
  // Without an address there is nothing to link, so the bare title stands in, and without a title
  // nothing is drawn.
  if (!issue?.url) return issue?.title ? <bdi className="cut">{issue.title}</bdi> : null
  return (
    <MessageLink href={issue.url} title={issue.title ?? undefined} className="cut">
      {issueKeyOf(issue)}
    </MessageLink>
  )
}

interface DraftPullRequestProps {
  /**
   * May be null although a url is given: the label then has the url and text of its fallback.
   */
  pr: PullRequestView | null
  url: string
  title?: string | null
  /** Whether the question before it is opened shows. */
  confirming: boolean
  /**
   * The card owns the flag, because its menu can raise the question too.
   */
  onConfirming(open: boolean): void
}

/**
 * Pressing the label does not open the address; it asks for the confirmation, which is placed by
 * this element. Other props, such as data attributes, land on the outer span.
 */
export function DraftPullRequest({
  pr,
  url,
  title,
  confirming,
  onConfirming,
  ...marks
}: DraftPullRequestProps): ReactNode {
  // State and not a ref: setting it renders again, so LinkConfirm receives the element once it
  // exists.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  const text = title ? translate('agent.draft_pr', { title }) : translate('agent.draft_pr_plain')
  return (
    <span ref={setAnchor} className={styles.pull} {...marks}>
      <PullRequestLabel pr={pr} fallback={{ url, text }} onOpen={() => onConfirming(true)} />
      <LinkConfirm href={url} open={confirming} onOpenChange={onConfirming} anchor={anchor} />
    </span>
  )
}

/** Where to mend what stopped it, and what its computer said while it was set up. */
export function AgentFix({ agent: { state, fix, setupLog } }: { agent: AgentView }): ReactNode {
  // Hint and log are independent, and either is enough for a blocked agent. The log passes through
  // redactCredentials before it reaches the page, as setup output can contain tokens.
  if (state !== 'blocked' || (!fix?.where && !setupLog)) return null
  return (
    <div className={styles.links}>
      {fix?.where && <p>{fix.where}</p>}
      {setupLog && (
        <SheetDialog
          title={setupLog.title}
          closeLabel={translate('action.close')}
          trigger={<Button data-size="compact">{setupLog.label}</Button>}
        >
          <pre className={styles.log}>{redactCredentials(setupLog.text)}</pre>
        </SheetDialog>
      )}
    </div>
  )
}
