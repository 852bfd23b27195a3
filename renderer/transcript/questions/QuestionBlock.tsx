/** One question of a card, with its options or with what was answered. */
import { type ChangeEvent, type ReactNode, useId } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { QuestionOption, UserQuestion } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PreferredStopButton, PreferredStopInput } from '#renderer/kit/button/StyledToolbar.tsx'
import { CheckIcon } from '#renderer/kit/icons/icons.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { chosenTexts } from './answerTexts.ts'
import { QuestionDetail } from './QuestionDetail.tsx'
import { digitOf, nextQuestion } from './questionKeys.ts'
import styles from './questions.module.css'
import type { QuestionForm } from './useQuestionForm.ts'

/**
 * Counts UTF-16 units, and limits only what is entered in the field, not a value set by code.
 */
const LONGEST_ANSWER = 4000

interface BlockProps {
  question: UserQuestion
  form: QuestionForm
}

/**
 * Falls back to the header, and to an empty string when there is neither. Credentials are redacted
 * here because the title also serves as a label and a tooltip.
 */
export const questionTitle = ({ text, header }: UserQuestion) => redactCredentials(text || header || '')

/**
 * While the form is open the block shows the options and the skip button. Once it is closed it
 * shows the chosen texts if they were delivered, and otherwise just the question and its detail.
 */
export function QuestionBlock({ question, form, onSkip }: BlockProps & { onSkip(): void }): ReactNode {
  const headingId = useId()
  const { skipped } = form.pickOf(question)
  // Only options that act as radios make a radiogroup. Checkboxes and the plain buttons of a
  // single question are held by an ordinary group, named by the heading.
  const group = { role: roleOf(question, form) === 'radio' ? 'radiogroup' : 'group', 'aria-labelledby': headingId }
  // `data-next` goes by identity, so `nextQuestion` has to return an object from the form's own
  // list, not a copy.
  return (
    <div className={styles.ask} data-ask={question.id} data-next={question === nextQuestion(form) ? '' : undefined}>
      <div className={styles.head}>
        <h3 id={headingId} dir="auto">
          {question.text && question.header && <small>{redactCredentials(question.header)}</small>}
          {questionTitle(question)}
        </h3>
        {form.isOpen && (
          <PreferredStopButton
            disabled={!form.canAnswer}
            aria-pressed={skipped}
            aria-keyshortcuts="Escape"
            data-skip=""
            onClick={onSkip}
            render={<Button variant="ghost" data-size="compact" className={styles.skip} />}
          >
            <KeyCap>esc</KeyCap>
            {translate(skipped ? 'question.skipped' : 'question.skip')}
          </PreferredStopButton>
        )}
      </div>
      {question.detail && (
        <QuestionDetail text={question.detail} isPlan={question.approve !== null} formOpen={form.isOpen} />
      )}
      {form.isOpen && (
        <div className={styles.options}>
          <div {...group}>
            {question.options.map((option, place) => (
              <Option key={option.label} question={question} form={form} option={option} place={place} />
            ))}
          </div>
          {question.other && <OwnAnswer question={question} form={form} />}
        </div>
      )}
      {!form.isOpen && form.delivered && <Chosen question={question} form={form} />}
    </div>
  )
}

/** The options of a single question are plain buttons: pressing one answers. */
const roleOf = ({ multi }: UserQuestion, { isSingle }: QuestionForm) =>
  multi ? 'checkbox' : isSingle ? undefined : 'radio'

/**
 * Hidden from screen readers, as the option and skip buttons name their key in
 * `aria-keyshortcuts`. Without a key the cap is still drawn, but empty and without `data-cap`.
 */
const KeyCap = ({ children }: { children: string | undefined }) => (
  <kbd aria-hidden className="key" data-cap={children ? '' : undefined}>
    {children}
  </kbd>
)

function Mark({ question, form, checked }: BlockProps & { checked: boolean }): ReactNode {
  const role = roleOf(question, form)
  // A plain button answers at once and has no checked state to show.
  if (!role) return null
  return (
    <span aria-hidden className={styles.mark} data-shape={role}>
      {checked && <CheckIcon size={role === 'checkbox' ? 12 : 16} />}
    </span>
  )
}

function Option({ question, form, option, place }: BlockProps & { option: QuestionOption; place: number }): ReactNode {
  const role = roleOf(question, form)
  // Choices are kept by `label`, not by the text shown. The label is also the React key, so it has
  // to be unique within a question.
  const checked = form.pickOf(question).choices.includes(option.label)
  // Only the first option of the first question asks for the initial focus, so several blocks on a
  // card don't compete for it. Without a role `aria-checked` is undefined and left out, rather
  // than false on a plain button.
  return (
    <PreferredStopButton
      initialFocus={place === 0 && question === form.questions[0]}
      disabled={!form.canAnswer}
      role={role}
      aria-checked={role && checked}
      aria-keyshortcuts={digitOf(place)}
      title={option.description ?? undefined}
      className={styles.row}
      data-row=""
      data-ring="inside"
      data-option={option.label}
      data-checked={checked ? '' : undefined}
      onClick={() => form.choose(question, option.label)}
    >
      <KeyCap>{digitOf(place)}</KeyCap>
      <span className={styles.words}>
        <span className={styles.name}>
          <bdi>{option.text}</bdi>
          {option.recommended && <Chip tone="accent">{translate('question.recommended')}</Chip>}
        </span>
        {option.description && <bdi className={styles.description}>{option.description}</bdi>}
      </span>
      <Mark question={question} form={form} checked={checked} />
    </PreferredStopButton>
  )
}

function OwnAnswer({ question, form }: BlockProps): ReactNode {
  // `other` is null while there is no answer of one's own, which differs from a field that holds
  // only spaces.
  const { other } = form.pickOf(question)
  // Spaces alone don't count as an answer: "  " leaves the row unchecked, "Blue" checks it.
  const checked = Boolean(other?.trim())
  const fieldId = useId()
  // The field takes the place after the options: with three of them, at 0 to 2, its key is
  // `digitOf(3)`. It asks for the initial focus only where there are no options. On leaving, a
  // blank text is set back to null; a real answer and an untouched field are left alone.
  return (
    <label
      htmlFor={fieldId}
      className={styles.row}
      data-row=""
      data-other=""
      data-checked={checked ? '' : undefined}
      data-disabled={form.canAnswer ? undefined : ''}
    >
      <KeyCap>{digitOf(question.options.length)}</KeyCap>
      <PreferredStopInput
        id={fieldId}
        initialFocus={!question.options.length && question === form.questions[0]}
        dir={other ? 'auto' : undefined}
        autoComplete="off"
        disabled={!form.canAnswer}
        aria-label={translate('question.other_label')}
        placeholder={translate('question.other')}
        maxLength={LONGEST_ANSWER}
        value={other ?? ''}
        onChange={({ target }: ChangeEvent<HTMLInputElement>) => form.type(question, target.value)}
        onBlur={() => other !== null && !checked && form.type(question, null)}
      />
      <Mark question={question} form={form} checked={checked} />
    </label>
  )
}

function Chosen({ question, form }: BlockProps): ReactNode {
  // The texts serve as React keys below, so duplicates have to go: two times "Yes" gives one chip.
  // An empty list is shown as skipped.
  const texts = [...new Set(chosenTexts(question, form.picks))]
  return (
    <div className={styles.chosen}>
      {(texts.length ? texts : [translate('question.skipped')]).map((text) => (
        <Chip key={text} tone="muted" title={text}>
          <bdi className="cut">{text}</bdi>
        </Chip>
      ))}
    </div>
  )
}
