/** The keys of a question card, and how the focus goes from one question to the next. */
import { isDraftAnswered } from '#renderer/foundation/thread/questions.ts'
import type { UserQuestion } from '#renderer/foundation/thread/types.ts'
import { keyMatches } from '#renderer/kit/core/page/chords.ts'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import type { QuestionForm } from './useQuestionForm.ts'

const DIGITS = [...'123456789']

/** The key of the option at this place. There are none beyond the ninth. */
export const digitOf = (place: number): string | undefined => DIGITS[place]

const controls = { first: '[data-option], [data-other] input', own: '[data-other] input', skip: '[data-skip]' }

const blockOf = (card: Element, { id }: UserQuestion) => card.querySelector(`[data-ask="${CSS.escape(id)}"]`)

const focusIn = (card: Element, question: UserQuestion, control: keyof typeof controls) =>
  blockOf(card, question)?.querySelector<HTMLElement>(controls[control])?.focus()

const unanswered = ({ questions, pickOf }: QuestionForm) =>
  questions.filter((question) => !isDraftAnswered(question, pickOf(question)))

/** The one that the keys answer while the focus is in none. */
export const nextQuestion = (form: QuestionForm): UserQuestion | undefined => unanswered(form)[0] ?? form.questions[0]

/** To the next question that has no answer yet, also one further up; after the last, to the button that sends. */
function moveOn(card: Element, form: QuestionForm, from: UserQuestion) {
  const open = unanswered(form).filter((question) => question !== from)
  const place = form.questions.indexOf(from)
  const next = open.find((question) => form.questions.indexOf(question) > place) ?? open[0]
  if (next) focusIn(card, next, 'first')
  else card.querySelector<HTMLElement>('[data-submit]')?.focus()
}

/** With several choices the person goes on choosing, else the question is done with. */
function chooseByKey(card: Element, form: QuestionForm, question: UserQuestion, place: number) {
  form.choose(question, question.options[place]!.label)
  if (question.multi) blockOf(card, question)?.querySelectorAll<HTMLElement>('[data-option]')[place]?.focus()
  else if (!form.isSingle) moveOn(card, form, question)
}

export function skipQuestion(card: Element, form: QuestionForm, question: UserQuestion): void {
  form.skip(question)
  if (!form.isSingle) moveOn(card, form, question)
}

/** What a key does on the card; nothing for a key that isn't the card's. */
export function questionKeyAction(event: KeyboardEvent, card: Element, form: QuestionForm): (() => void) | undefined {
  if (!form.canAnswer || event.defaultPrevented || isComposing(event)) return undefined
  // While a link in the details shows its menu or asks before it opens, the keys are for that.
  if (isOverlayOpen('[data-question]')) return undefined
  const { key } = event
  const isCommand = event.metaKey || event.ctrlKey
  if (key === 'Enter' && isCommand) return form.submit
  if (isCommand || event.altKey) return undefined

  const target = event.target as Element
  const holder = target.closest('[data-ask]')?.getAttribute('data-ask')
  const question = form.questions.find(({ id }) => id === holder) ?? nextQuestion(form)
  if (!question) return undefined

  if (target.closest('[data-other]')) {
    if (key === 'Enter') return form.isSingle || form.isComplete ? form.submit : () => moveOn(card, form, question)
    if (key !== 'Escape') return undefined
    return () => {
      form.type(question, null)
      focusIn(card, question, 'skip')
    }
  }

  if (key === 'ArrowDown' && target === card) return () => focusIn(card, question, 'first')
  if (key === 'Escape') {
    // Skipping the only question sends at once, so that takes a second press.
    const needsSecond = form.isSingle && !target.closest('[data-skip]')
    return needsSecond ? () => focusIn(card, question, 'skip') : () => skipQuestion(card, form, question)
  }

  const place = DIGITS.findIndex((digit) => keyMatches(event, digit))
  if (question.options[place]) return () => chooseByKey(card, form, question, place)
  return question.other && place === question.options.length ? () => focusIn(card, question, 'own') : undefined
}
