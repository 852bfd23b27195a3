/** What can be done with a reply, and what it took. */
import type { ReactNode } from 'react'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import { formatDuration } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ThreadTurn } from '#renderer/foundation/thread/types.ts'
import { StyledToolbar, ToolbarItem } from '#renderer/kit/button/StyledToolbar.tsx'
import { ToolbarButton } from '#renderer/kit/button/toolbarParts.tsx'
import { CheckIcon, CopyIcon, ForkIcon, RetryIcon } from '#renderer/kit/icons/icons.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import { RetryWithModelMenu } from '#renderer/transcript/slots.ts'
import { useThreadInfo } from '#renderer/transcript/threadInfo/threadInfo.ts'
import styles from './replyActions.module.css'
import { mergeLiveTurn, turnUsageLine } from './turnUsageLine.ts'
import { ReadAloudItems } from './ReadAloudItems.tsx'
import { showTurnReceipt } from './turnReceipt.ts'

interface ReplyActionsProps {
  text: string
  /** When it came, as a clock shows it. */
  time: string
  /** Without one nobody can say more of the turn. */
  threadId: string | null
  turnId: string | null
  /** As the conversation has heard it. */
  turn: ThreadTurn | null
  /** The turn's work line says how long it took. */
  hidesDuration: boolean
  /** The agent goes on after it: its toolbar waits for the pointer or the focus. */
  quiet: boolean
  onFork: (() => unknown) | null
  /** These two are for the last reply. */
  onRetry: (() => unknown) | null
  onRetryWithModel: ((model: CatalogModel) => unknown) | null
}

export function ReplyActions(props: ReplyActionsProps): ReactNode {
  const { text, threadId, turnId, turn, onFork, onRetry, onRetryWithModel } = props
  const { turns } = useThreadInfo()
  const { copied, copy } = useCopied(text)
  const facts = mergeLiveTurn(turns.get(turnId ?? '') ?? null, turn)
  return (
    <StyledToolbar
      size="compact"
      aria-label={translate('reply.actions')}
      className={styles.actions}
      data-reply-actions=""
      data-quiet={props.quiet ? '' : undefined}
    >
      <ToolbarItem
        label={translate(copied ? 'action.copied' : 'reply.copy')}
        icon={copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
        data-reply-copy=""
        data-copied={copied || undefined}
        onClick={copy}
      />
      <ReadAloudItems text={text} />
      {onRetry && (
        <ToolbarItem
          label={translate('actions.retry')}
          icon={<RetryIcon size={14} />}
          data-reply-retry=""
          onClick={() => void onRetry()}
        />
      )}
      {onRetryWithModel && <RetryWithModelMenu model={facts.model} onSelect={onRetryWithModel} />}
      {onFork && (
        <ToolbarItem
          label={translate('action.fork_here')}
          icon={<ForkIcon size={14} />}
          data-reply-fork=""
          onClick={() => void onFork()}
        />
      )}
      <Took
        time={props.time}
        took={props.hidesDuration ? null : facts.durationMs}
        line={turnUsageLine(facts)}
        onOpen={threadId === null ? null : () => showTurnReceipt(threadId, turnId)}
      />
    </StyledToolbar>
  )
}

interface TookProps {
  time: string
  took: number | null
  line: string | null
  onOpen: (() => void) | null
}

/** Time and duration; all that is known besides waits in the tooltip, and what was done in the turn's receipt. */
function Took({ time, took, line, onOpen }: TookProps): ReactNode {
  const label = [time, took && formatDuration(took)].filter(Boolean).join(' · ') || line
  if (!label) return null
  if (!line && !onOpen) return <span className={styles.took}>{label}</span>
  const button = (
    <ToolbarButton
      {...(onOpen ? { onClick: onOpen, 'data-reply-receipt': '' } : { render: <span role="note" /> })}
      aria-label={onOpen ? translate('common.pair', { a: label, b: translate('actions.what_it_did') }) : undefined}
      className={styles.took}
      data-reply-usage={line ?? undefined}
    >
      {label}
    </ToolbarButton>
  )
  return line ? (
    <Tooltip label={line} isHeard={onOpen === null}>
      {button}
    </Tooltip>
  ) : (
    button
  )
}
