/** All that waits for the person, in this conversation and elsewhere, to be dealt with from the header. */
import { type ReactNode, useRef, useState } from 'react'
import type { ComposerResult } from '#renderer/foundation/kept/draft.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import type { VuzezStatus } from '#renderer/foundation/state/vuzez/presence.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PopoverContentPart, PopoverRoot, PopoverTitle, PopoverTrigger } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { type AttentionItem, buildAttentionInbox } from '#renderer/transcript/cardRecords/inbox.ts'
import { type DecisionsInbox, EVERYWHERE, useDecisionsInbox } from './decisionsInbox.ts'
import { NeedRow, type NeedSetting, waitsForOthers } from './NeedRow.tsx'
import styles from './needs.module.css'
import { useReplies } from './useReplies.ts'

/**
 * Extends the rows' setting, so the drawer can pass its own props on whole as `setting`.
 */
interface DrawerProps extends NeedSetting {
  questionId: string | null
  questionTitle: string | null
  /** Decisions that replies have asked for. */
  extraQuestions: readonly { id: string; title: string; answered: boolean; detail: string | null }[]
  pullRequests: readonly { id: string; title: string; url: string; sessionTitle: string }[]
  crossSessionNeeds: VuzezStatus['needs']
  onSelectApproval(id: string): void
  onSelectQuestion(id: string): void
  onOpenPullRequest(url: string): void
  onOpenNeedJob(id: string): void
  /**
   * A result of kind `ok` marks the decision as addressed and empties the draft. Any other result,
   * or a rejection, leaves the draft and puts a message under the question.
   */
  onReplyDecision(text: string, id: string): Promise<ComposerResult>
}

/**
 * Unites one kind of ids over several scopes: {a, b} here and {b, c} everywhere give {a, b, c}.
 */
const both = (kind: keyof DecisionsInbox, ...scopes: DecisionsInbox[]) =>
  new Set(scopes.flatMap((scope) => [...scope[kind]]))

/**
 * Each render builds the list anew from the props and the two stores. A row's action changes a
 * store or calls back to the owner of the props, and the next render shows the outcome in both the
 * button and the drawer.
 */
export function NeedsYouDrawer(props: DrawerProps): ReactNode {
  const { approvals, approvers, questionId, questionTitle, extraQuestions, pullRequests, crossSessionNeeds } = props
  const { scopeKey, canAnswer, onSelectApproval, onSelectQuestion, onOpenPullRequest, onOpenNeedJob } = props
  useLocale()
  const [isOpen, setOpen] = useState(false)
  /** What was open when the drawer was: of that one sees too that it is done. */
  const [listed, setListed] = useState<ReadonlySet<string>>(new Set())
  // A ref, since it is only read when focus is placed after closing and no drawing depends on it.
  const hasJumped = useRef(false)
  // Held here and not in the popover's content, so drafts and failures outlast its closing.
  const replies = useReplies(scopeKey, props.onReplyDecision)
  // Both are hooks, so they have to stay above the early return below, like the others.
  const [here, everywhere] = [useDecisionsInbox(scopeKey), useDecisionsInbox(EVERYWHERE)]

  // The current question joins the list only when it has both an id and a title that isn't empty.
  const question =
    questionId !== null && questionTitle ? [{ id: questionId, title: questionTitle, answered: false }] : []
  const items = buildAttentionInbox({
    ...{ approvals, pullRequests },
    questions: [...question, ...extraQuestions],
    needs: crossSessionNeeds,
    snoozedIds: both('snoozed', here, everywhere),
    dismissedIds: both('dismissed', here, everywhere),
    addressedIds: both('addressed', here, everywhere),
  })
  const open = items.filter(({ addressed }) => !addressed)
  // What this person can act on. With three open items of which one waits for others, the button
  // counts two; if all wait for others, it is calm and names the approvers instead.
  const mine = open.filter((item) => !waitsForOthers(item, canAnswer))
  // That all is done shows until the person has seen it.
  if (open.length === 0 && !isOpen) return null

  // Runs on opening and closing alike. Closing keeps `listed` as it was, and the next opening
  // replaces it with what is open then.
  function change(next: boolean) {
    setOpen(next)
    if (!next) return
    // Forgets an earlier jump, which would otherwise keep focus from being placed when the drawer
    // is next closed without one.
    hasJumped.current = false
    setListed(new Set(open.map(({ id }) => id)))
  }

  function jump({ kind, rawId, url }: AttentionItem) {
    // Set before closing, because the focus rule of the popover reads it then. `change(false)`
    // leaves it alone.
    hasJumped.current = true
    change(false)
    // Waits for the next frame, so that the closing is under way before the target is selected or
    // opened.
    requestAnimationFrame(() => {
      if (kind === 'approval') onSelectApproval(rawId)
      else if (kind === 'question') onSelectQuestion(rawId)
      else if (kind === 'need') onOpenNeedJob(rawId)
      else if (url) onOpenPullRequest(url)
    })
  }

  // Opened with a and b, the drawer keeps b as done once it is answered. Something settled before
  // the opening isn't listed, nor is something that arrived afterwards and was settled meanwhile.
  const shown = items.filter(({ id, addressed }) => !addressed || listed.has(id))
  const title = translate(open.length > 0 && mine.length === 0 ? 'overview.approvals' : 'your_vuzez.tab.needs')
  return (
    <PopoverRoot open={isOpen} onOpenChange={change}>
      <PopoverTrigger
        render={
          <Button
            variant="ghost"
            data-size="compact"
            data-needs-you-trigger=""
            data-calm={mine.length === 0 || undefined}
          />
        }
      >
        {mine.length > 0 ? (
          <StatusLine state="needs-you" size={11} word={translatePlural('sessions.needs_you_hidden', mine.length)} />
        ) : open.length > 0 ? (
          <StatusLine state="resting" size={11} word={approvers ?? translate('approval.waiting')} />
        ) : (
          <StatusLine state="ready" size={11} word={translate('vuzez.inbox.addressed')} />
        )}
      </PopoverTrigger>
      <PopoverContentPart
        className={joinClasses(classes.overlay, classes.anchored, styles.drawer)}
        side="bottom"
        align="end"
        sideOffset={8}
        data-needs-you-drawer=""
        // With nothing left the button goes too.
        finalFocus={() => (hasJumped.current ? 'none' : open.length > 0 ? null : '[data-composer] textarea')}
      >
        <PopoverTitle className={styles.title}>{title}</PopoverTitle>
        <ul>
          {shown.map((item) => (
            <NeedRow key={item.id} {...{ item, replies }} setting={props} onJump={() => jump(item)} />
          ))}
        </ul>
        {shown.length === 0 && <p className={styles.nothing}>{translate('vuzez.inbox.addressed')}</p>}
      </PopoverContentPart>
    </PopoverRoot>
  )
}
