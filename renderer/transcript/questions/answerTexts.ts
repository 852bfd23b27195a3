/*
 * Turns the picks of a form into words: the texts of the answers, those joined in one line, and
 * the status line built on that. An answer whose label matches an option reads as that option's
 * text; other answers show their value. With one question skipped and one answered Blue, the line
 * is just "Blue".
 */
import { formatClockTime, type Moment } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { buildAnswers } from '#renderer/foundation/thread/questions.ts'
import type { UserQuestion } from '#renderer/foundation/thread/types.ts'
import type { Picks } from './picksCache.ts'
import type { QuestionForm } from './useQuestionForm.ts'

/** What the person answered, in the words they saw or typed. None for a question that they skipped. */
export const chosenTexts = (question: UserQuestion, picks: Picks): string[] =>
  buildAnswers([question], picks)
    .filter(({ kind }) => kind !== 'skipped')
    .map(({ label, value }) => question.options.find((option) => option.label === label)?.text ?? value)

/** All that was answered, in one line. */
export const answerText = ({ questions, picks }: QuestionForm): string =>
  questions.flatMap((question) => chosenTexts(question, picks)).join(', ')

/**
 * The order of the checks matters: an open form returns first, so unsent picks never read as an
 * answer. An answered form that isn't summed up gets just the time. An empty answer line means
 * skipped.
 */
export function questionStatusText(form: QuestionForm, mayAnswer: boolean, at: Moment | null): string {
  const { looksAnswered, answeredBy: name, isSummedUp, isOpen } = form
  if (isOpen) return translate(mayAnswer ? 'question.needs' : 'question.waiting')
  if (!looksAnswered) return translate('question.not_answered')
  const time = formatClockTime(at)
  if (!isSummedUp) return translate('question.answered', { time })
  const answer = answerText(form)
  if (!answer) return translate('question.skipped_at', { time })
  return name ? translate('question.chose', { name, answer, time }) : translate('question.you_chose', { answer, time })
}
