/*
 * Draws one entry of the needs list with whatever the person can do about it. The row first works
 * out whether it is done, waits for somebody else or waits for this person, and offers buttons and
 * a reply field accordingly. Putting off and putting away write to the stores of the given scope,
 * approvals go back through the setting's callback, and answers go through the shared replies
 * object. Nothing here keeps state of its own, so a row changes or leaves only when its parent
 * passes new props.
 */
import type { FormEvent, ReactNode } from 'react'
import { focusNextRow } from '#renderer/composer/focus/focusNextRow.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ApprovalView } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Input } from '#renderer/kit/field/Input.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { AttentionItem } from '#renderer/transcript/cardRecords/inbox.ts'
import { dismissDecision, EVERYWHERE, markDecisionAddressed, snoozeDecision } from './decisionsInbox.ts'
import styles from './needs.module.css'
import type { Replies } from './useReplies.ts'

/** Where the rows stand. */
export interface NeedSetting {
  approvals: readonly ApprovalView[]
  /**
   * Shown as the status word when others have to decide; null falls back to a general waiting
   * text.
   */
  approvers: string | null
  scopeKey: string
  canAnswer: boolean
  onDecideApproval(id: string, decision: 'allow' | 'deny'): void
}

/** Only somebody else can decide it. */
export const waitsForOthers = ({ kind, canApprove }: AttentionItem, canAnswer: boolean): boolean =>
  kind === 'approval' && !(canAnswer && canApprove)

interface NeedRowProps {
  item: AttentionItem
  setting: NeedSetting
  replies: Replies
  onJump(): void
}

export function NeedRow({ item, setting, replies, onJump }: NeedRowProps): ReactNode {
  const { id, kind, title, detail, addressed, resolutionText } = item
  const { approvers, canAnswer } = setting
  // A settled item waits for nobody. An open approval with `canApprove` true still waits for
  // others when `canAnswer` is false, while a question never does.
  const isOthers = !addressed && waitsForOthers(item, canAnswer)
  // Looked up by the row's `id`, not `rawId`, as `reply` stores it. It is set to null when a new
  // attempt begins, which takes the old notice away.
  const problem = replies.problems[id]
  return (
    <li
      className={styles.need}
      data-needs-you-item={id}
      data-needs-you-kind={kind}
      data-addressed={addressed || undefined}
    >
      <div className={styles.head}>
        {addressed ? (
          <span dir="auto">{title}</span>
        ) : (
          <button type="button" dir="auto" onClick={onJump}>
            {title}
          </button>
        )}
        {addressed ? (
          <StatusLine state="ready" word={translate('vuzez.inbox.addressed')} markOnly />
        ) : isOthers ? (
          <StatusLine state="resting" word={approvers ?? translate('approval.waiting')} />
        ) : (
          <StatusLine state="needs-you" word={translate('state.needs_you')} markOnly />
        )}
      </div>
      {detail && (
        <p dir="auto" data-mono={kind === 'approval' || undefined}>
          {detail}
        </p>
      )}
      {resolutionText && resolutionText !== detail && <p>{resolutionText}</p>}
      {!addressed && <Ways {...{ item, setting, replies, isOthers, onJump }} />}
      {!addressed && kind === 'question' && <ReplyForm item={item} replies={replies} />}
      {problem && <Notice tone="error">{problem.message}</Notice>}
    </li>
  )
}

/**
 * Only drawn for items that are still open. Jumping is offered on each of them, while putting off
 * and putting away are left out when somebody else has to decide.
 */
function Ways({ item, setting, replies, isOthers, onJump }: NeedRowProps & { isOthers: boolean }) {
  const { id, kind, rawId, recommendedOption } = item
  const { approvals, scopeKey, onDecideApproval } = setting
  // An approval with `searchConsent` gets no allow and deny buttons here, so jumping to it is the
  // way to answer it.
  const asksWhereToSearch = approvals.some((approval) => approval.id === rawId && approval.searchConsent)
  // A `need` is recorded for all conversations as well, because the drawer of another conversation
  // reads only its own scope and `EVERYWHERE`. Other kinds count in this conversation alone.
  const scopes = kind === 'need' ? [scopeKey, EVERYWHERE] : [scopeKey]

  function putOff() {
    for (const scope of scopes) snoozeDecision(scope, id)
  }

  // Pull requests and ids starting with `decision:` are marked as addressed instead of dismissed,
  // under both `rawId` and `id`, just as a reply that arrived is. The decisions card reads that
  // same addressed set. Everything else goes into the dismissed set of each scope.
  function putAway() {
    if (kind === 'pr' || rawId.startsWith('decision:'))
      for (const one of [rawId, id]) markDecisionAddressed(scopeKey, one)
    else for (const scope of scopes) dismissDecision(scope, id)
  }

  /** The row may go with it. */
  const way = (name: TextKey, act: () => unknown, mark: object, variant: 'ghost' | 'primary' = 'ghost') => (
    <Button
      {...mark}
      variant={variant}
      data-size="compact"
      onClick={({ currentTarget }) => {
        // Focus moves on first, since `act` may remove the row and the focused button with it.
        // Jumping is left out because it closes the drawer and leads elsewhere. The test is by
        // identity, so `onJump` must be handed to `way` itself and not wrapped in another
        // function. The `li` is there because `NeedRow` draws these buttons inside its own.
        if (act !== onJump) focusNextRow(currentTarget.closest('li')!)
        act()
      }}
    >
      {translate(name)}
    </Button>
  )

  // Returns a handler for later instead of deciding at once. It passes `rawId`, which is the id of
  // the approval itself; `id` names the row.
  const decide = (decision: 'allow' | 'deny') => () => onDecideApproval(rawId, decision)
  return (
    <div className={styles.ways}>
      {kind === 'approval' && !isOthers && !asksWhereToSearch && (
        <>
          {way('vuzez.inbox.approve', decide('allow'), { 'data-needs-you-approve': rawId }, 'primary')}
          {way('vuzez.inbox.deny', decide('deny'), { 'data-needs-you-deny': rawId })}
        </>
      )}
      {kind === 'question' && recommendedOption && (
        <Button
          variant="primary"
          data-size="compact"
          data-needs-you-recommended=""
          disabled={replies.sending !== null}
          onClick={() => void replies.reply(item, recommendedOption)}
        >
          {recommendedOption}
        </Button>
      )}
      {way('vuzez.inbox.jump', onJump, { 'data-needs-you-jump': '' })}
      {!isOthers && (
        <>
          {way('vuzez.inbox.snooze', putOff, { 'data-needs-you-snooze': '' })}
          {way('vuzez.inbox.dismiss', putAway, { 'data-needs-you-dismiss': '' })}
        </>
      )}
    </div>
  )
}

/**
 * The text lives in `replies.drafts` under the item's id and not in the form, so it survives the
 * form being removed and drawn again.
 */
function ReplyForm({ item, replies }: Pick<NeedRowProps, 'item' | 'replies'>) {
  const { drafts, sending, write, reply } = replies
  const text = drafts[item.id] ?? ''
  const label = translate('vuzez.inbox.reply_placeholder')

  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // The untrimmed text can be passed on: `reply` trims it, and returns at once if it is blank or
    // another answer is under way.
    void reply(item, text)
  }
  // One answer is sent at a time for the whole list. While that of item A is under way, A's button
  // shows it as loading, and the buttons of all other questions are disabled too.
  return (
    <form className={styles.reply} onSubmit={submit}>
      <Input
        className={fields.box}
        value={text}
        onValueChange={(next: string) => write(item.id, next)}
        placeholder={label}
        aria-label={label}
        data-needs-you-reply=""
      />
      <Button type="submit" loading={sending === item.id} disabled={!text.trim() || sending !== null}>
        {translate('vuzez.inbox.send_reply')}
      </Button>
    </form>
  )
}
