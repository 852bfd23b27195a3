/** A reply, under the thought that led to it. While it streams, this is the one row that is drawn again and again. */
import { memo, type ReactNode } from 'react'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { ReasoningRow, ReplyRow as Reply } from '#renderer/foundation/thread/types.ts'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { ReplyActions } from '#renderer/transcript/replyActions/ReplyActions.tsx'
import { TurnChangesCard } from '#renderer/transcript/changes/TurnChangesCard.tsx'
import { LateResearchBlocks } from '#renderer/transcript/research/late.ts'
import { InlineArtifactsStrip } from '#renderer/transcript/slots.ts'
import { useThreadInfo } from '#renderer/transcript/threadInfo/threadInfo.ts'
import { messageMenuName, messageMenuTarget } from './messageMenu.ts'
import styles from './messages.module.css'
import { useReplySlice } from './replySlice.ts'
import { useCurrentThreadId } from './rowState.ts'
import { type MessagePlace, useSpoken } from './spoken.ts'
import { ReplyThought } from './thoughts.tsx'

interface ReplyRowProps extends MessagePlace {
  row: Reply
  thought: ReasoningRow | null
  /** No other reply follows it. */
  latest: boolean
  /**
   * When it is missing, the thread that is open is used.
   */
  threadId?: string | null | undefined
  /**
   * When it is missing, the turn is looked up by the id of the row, and may still be null.
   */
  turnId?: string | null | undefined
  onFork?: (() => unknown) | null | undefined
  /**
   * This and onRetryWithModel are passed on for the latest reply alone, while onFork is passed on
   * for any reply that has it.
   */
  onRetry?: (() => unknown) | null | undefined
  onRetryWithModel?: ((model: CatalogModel) => unknown) | null | undefined
  /** Its turn's work line says how long it took. */
  summarised?: boolean
  tabbable?: boolean
}

/**
 * The memo compares props one by one, so a caller that makes a new callback or thought object on
 * each drawing makes the row draw again too.
 */
export const ReplyRow = memo(function ReplyRow(props: ReplyRowProps) {
  const { row, thought, tabbable = false } = props
  const { id, text, streaming, blocks } = row
  // The value is not used. The call is there for the texts from translate, which a memoised row
  // would otherwise keep in the old language.
  useLocale()
  const { turnOf } = useThreadInfo()
  const turnId = props.turnId ?? turnOf(id)
  const spoken = useSpoken(text, props)
  // Only this computer has the files that a reply may show.
  const isLocal = useConversationPart(({ meta }) => meta.kind === 'thread')

  // The attributes in spoken come after tabIndex and aria-label and win over them, but not over
  // those written below. AfterReply is mounted once streaming has ended, so its subscriptions cost
  // nothing while the text grows.
  return (
    <ActionContextMenu target={messageMenuTarget(id, 'reply', text)} name={messageMenuName(text)}>
      <article
        tabIndex={tabbable ? 0 : -1}
        aria-label={translate('transcript.reply')}
        {...spoken}
        className={styles.reply}
        data-message-id={id}
        data-message-role="reply"
      >
        {thought && <ReplyThought row={thought} />}
        <div className={styles.body} data-find-section="body">
          <MarkdownView
            text={text}
            streaming={streaming}
            size="reading"
            {...(isLocal && turnId && { mediaTurnId: turnId })}
          />
          {blocks && <LateResearchBlocks blocks={blocks} />}
          {!streaming && <AfterReply {...props} turnId={turnId} />}
        </div>
      </article>
    </ActionContextMenu>
  )
})

/** What the turn made and changed, and what can be done with the reply. */
function AfterReply(props: ReplyRowProps & { turnId: string | null }): ReactNode {
  const { row, latest, turnId, onFork, onRetry, onRetryWithModel, summarised = false } = props
  const api = useHost(({ api }) => api)
  const openThreadId = useCurrentThreadId()
  const threadId = props.threadId ?? openThreadId
  // The slice stays the same object while later turns run, so they do not draw this part again. An
  // earlier reply of the turn gets no artifacts; they go to the last one.
  const { lastOfTurn, artifacts, turnInfo } = useReplySlice(row.id, turnId, useThreadFolder(threadId))
  // A turnId of null is never over by this test when no turn is active, since null equals null.
  // Without a conversation the answer is undefined, hence the strict comparison below.
  const isTurnOver = useConversationPart(({ state }) => state.activeTurnId !== turnId)
  const isLastWord = lastOfTurn && isTurnOver === true

  // The changes wait for the last reply of a finished turn. In a turn with two replies the first
  // one's actions stay quiet, and the second one's until the turn ends; a reply without a turn is
  // not quiet.
  return (
    <>
      {artifacts.length > 0 && <InlineArtifactsStrip items={artifacts} />}
      {isLastWord && threadId && turnId && <TurnChangesCard api={api} threadId={threadId} turnId={turnId} />}
      <ReplyActions
        text={row.text}
        time={row.time}
        threadId={threadId}
        turnId={turnId}
        turn={turnInfo}
        hidesDuration={summarised}
        quiet={turnId !== null && !isLastWord}
        onFork={onFork ?? null}
        onRetry={(latest && onRetry) || null}
        onRetryWithModel={(latest && onRetryWithModel) || null}
      />
    </>
  )
}
