/** The agent's questions: a form while they wait, a few quiet lines afterwards. */
import { type FocusEvent, type KeyboardEvent, memo, type ReactNode, useLayoutEffect, useRef } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { Moment } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { QuestionAsk } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PreferredStopButton, PreferredStopToolbar } from '#renderer/kit/button/StyledToolbar.tsx'
import { QuestionIcon } from '#renderer/kit/icons/icons.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { focusNextNeed } from '#renderer/transcript/approvals/focusOnward.ts'
import { ProblemLine } from '#renderer/transcript/notices/ProblemLine.tsx'
import { answerText, questionStatusText } from './answerTexts.ts'
import { answerKey } from './picksCache.ts'
import { QuestionBlock, questionTitle } from './QuestionBlock.tsx'
import { questionKeyAction, skipQuestion } from './questionKeys.ts'
import styles from './questions.module.css'
import { type QuestionCommands, useQuestionForm } from './useQuestionForm.ts'

export interface QuestionCardProps {
  /** The id by which the card is found. Answers go to the ask's own. */
  anchor: string
  ask: QuestionAsk
  at: Moment | null
  threadId: string | null
  commands: QuestionCommands
  /**
   * Goes into the form and the status text. The controls follow `form.canAnswer` instead.
   */
  canAnswer: boolean
}

export const QuestionCard = memo(function QuestionCard(props: QuestionCardProps): ReactNode {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  // Used as the React key and as the cache key. Another person, thread or anchor therefore gets a
  // new form with picks of its own, and never the state of the one before. A missing thread counts
  // as an empty id.
  const key = answerKey(person, props.threadId ?? '', props.anchor)
  return <Questions key={key} cacheKey={key} {...props} />
})

function Questions({ cacheKey, anchor, ask, at, commands, canAnswer }: QuestionCardProps & { cacheKey: string }) {
  useLocale()
  const card = useRef<HTMLDivElement>(null)
  const form = useQuestionForm(cacheKey, ask, commands, canAnswer)
  const focusWatch = useFocusAfterAnswer(form.isOpen)
  const { questions, isOpen, looksAnswered, sending } = form
  const lone = questions.length === 1 ? questions[0] : undefined
  const status = questionStatusText(form, canAnswer, at)
  // Where pressing an option already answers, the button is needed only for a typed answer: "Blue"
  // brings it up, spaces don't. Any other form has it for as long as it can be answered.
  const needsButton = !form.isSingle || Boolean(lone && form.pickOf(lone).other?.trim())

  // Listens on the card, so it hears keys pressed in any control inside it. A key without an
  // action is left to the control or the browser.
  function hearKey(event: KeyboardEvent<HTMLElement>) {
    const action = questionKeyAction(event.nativeEvent, event.currentTarget, form)
    if (!action) return
    // Comes before the check for repeats, so that a held key doesn't fall through to what the
    // browser would do with it.
    event.preventDefault()
    // A key that is held would skip or answer one question after the other.
    if (!event.repeat) action()
  }

  // The card is named after its question if there is just one with a title, and otherwise after
  // its status. While it can be answered, -1 keeps the card itself out of the tab order but lets
  // code focus it; afterwards it is a tab stop. `looksAnswered` is asked before `isOpen`, so a
  // form that is still open can already count as answered. A summed-up card draws no blocks and
  // keeps the questions in the tooltip.
  return (
    <PreferredStopToolbar
      ref={card}
      orientation="vertical"
      hasPreferredStop={Boolean(questions[0]?.options.length || questions[0]?.other)}
      aria-label={(lone && questionTitle(lone)) || status}
      tabIndex={form.canAnswer ? -1 : 0}
      className={isOpen ? joinClasses('raised', styles.card) : styles.over}
      data-question={anchor}
      data-state={looksAnswered ? 'answered' : isOpen ? 'waiting' : 'not-answered'}
      onKeyDown={hearKey}
      {...focusWatch}
    >
      {(!form.canAnswer || sending) && (
        <div className={styles.byline}>
          <QuestionIcon />
          <span dir="auto" title={form.isSummedUp ? questions.map(questionTitle).join('\n') : undefined}>
            {form.isSummedUp ? setApart(status, answerText(form)) : status}
          </span>
          {sending && <StatusLine state="running" word={translate('state.running')} />}
        </div>
      )}
      {!form.isSummedUp &&
        questions.map((question) => (
          <QuestionBlock
            key={question.id}
            question={question}
            form={form}
            onSkip={() => card.current && skipQuestion(card.current, form, question)}
          />
        ))}
      {form.canAnswer && needsButton && (
        <PreferredStopButton
          disabled={!form.isComplete}
          data-submit=""
          onClick={form.submit}
          render={<Button variant="primary" loading={sending} className={styles.submit} />}
        >
          {translate('question.submit')}
        </PreferredStopButton>
      )}
      <ProblemLine message={form.problem} onRetry={form.retry} />
    </PreferredStopToolbar>
  )
}

/** Letters that run the other way would take along what stands behind them. */
function setApart(text: string, part: string): ReactNode {
  // Splits at the first match: "Answered: Yes" with "Yes" gives at = 10, so "Answered: ", the
  // isolated "Yes" and an empty rest. If the status doesn't contain the answer, it stays plain
  // text.
  const at = text.indexOf(part)
  return at < 0 ? text : [text.slice(0, at), <bdi key="part">{part}</bdi>, text.slice(at + part.length)]
}

/** The form goes away under the focus. Whoever was in it goes on to what comes next. */
function useFocusAfterAnswer(isOpen: boolean) {
  // A ref, because the focus moving about must not draw the card again.
  const isInside = useRef(false)
  // Runs once the form is out of the page but before the next paint. By then the focus has fallen
  // to the body or rests on a card itself; if it is anywhere else, the person has moved on and it
  // is left there. A card that is mounted already closed moves nothing, as nobody has been inside
  // it.
  useLayoutEffect(() => {
    const focused = document.activeElement
    const isLeftBehind = focused === document.body || focused?.matches('[data-question]')
    if (!isOpen && isInside.current && isLeftBehind) focusNextNeed()
  }, [isOpen])
  return {
    onFocus() {
      isInside.current = true
    },
    // React doesn't tell of the focus that a control loses by being taken away.
    onBlur({ currentTarget, relatedTarget }: FocusEvent) {
      // Moving between two controls of the card keeps this true. Leaving it, or losing the focus
      // to nothing, makes it false, since `contains(null)` is false. A control that is taken away
      // sends no blur, so the value stays true for the effect above.
      isInside.current = currentTarget.contains(relatedTarget)
    },
  }
}
