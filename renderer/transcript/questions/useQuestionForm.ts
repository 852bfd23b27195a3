/** A set of questions on its way to an answer: what is picked, whether it can be sent, and what came of it. */
import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  buildAnswers,
  EMPTY_DRAFT,
  isDraftAnswered,
  setOtherText,
  toggleChoice,
} from '#renderer/foundation/thread/questions.ts'
import type {
  AnswerDraft,
  CommandOutcome,
  QuestionAsk,
  ThreadCommands,
  UserQuestion,
} from '#renderer/foundation/thread/types.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'
import { answeringOf, closeAnswer, openAnswer, type Picks, shareAnswer } from './picksCache.ts'

export type QuestionCommands = Pick<ThreadCommands, 'answerQuestion'>
export type QuestionForm = ReturnType<typeof useQuestionForm>

const SKIPPED: AnswerDraft = { choices: [], other: null, skipped: true }

/** Stands for questions that can't be read. The person can still say something, or skip. */
const unreadQuestion = (id: string): UserQuestion => ({
  id,
  header: null,
  text: translate('question.needs'),
  detail: null,
  approve: null,
  options: [],
  multi: false,
  other: true,
})

function questionsOf({ questions, inputId, state }: QuestionAsk, known: readonly UserQuestion[]) {
  if (questions.length) return questions
  return known.length || state !== 'waiting' || inputId === null ? known : [unreadQuestion(inputId)]
}

export function useQuestionForm(key: string, ask: QuestionAsk, commands: QuestionCommands, mayAnswer: boolean) {
  const { inputId, round } = ask
  const [store] = useState(() => answeringOf(key))
  const [sending, setSending] = useState(false)
  // What was said about one round doesn't hold for the next.
  const [said, setSaid] = useState<{ round: number; outcome: CommandOutcome } | null>(null)
  const isUnderWay = useRef(false)

  const { picks: own, sentRound, delivered, questions: known } = useStore(store)
  const picks = ask.answers ?? own
  const questions = questionsOf(ask, known)
  useEffect(() => {
    if (questions !== known) store.setState({ questions })
  }, [store, questions, known])

  const isWaiting = ask.state === 'waiting'
  const isSent = sentRound !== null && (!ask.problem || round === sentRound)
  const isOpen = isWaiting && !isSent
  const looksAnswered = ask.state === 'answered' || (isWaiting && isSent)
  const canAnswer = isOpen && mayAnswer && inputId !== null
  const isSingle = questions.length === 1 && !questions[0]?.multi
  const outcome = said?.round === round ? said.outcome : null

  useEffect(() => {
    if (canAnswer) openAnswer(key)
    else if (!isOpen) void closeAnswer(key)
  }, [key, canAnswer, isOpen])

  const pickOf = (question: UserQuestion) => picks.get(question.id) ?? EMPTY_DRAFT
  const areAnswered = (all: Picks) =>
    questions.length > 0 && questions.every((question) => isDraftAnswered(question, all.get(question.id)))

  async function send(request: () => Promise<CommandOutcome>) {
    if (isUnderWay.current) return
    isUnderWay.current = true
    setSending(true)
    setSaid(null)
    const outcome = await request().finally(() => {
      isUnderWay.current = false
      setSending(false)
    })
    if (outcome.kind !== 'sent') setSaid({ round, outcome })
    if (outcome.kind !== 'sent' && outcome.kind !== 'already') return
    const isDelivered = outcome.kind === 'sent'
    // The card may have scrolled out of view meanwhile, and not be there to close it.
    store.setState({ sentRound: round, delivered: isDelivered, isOpen: false })
    if (isDelivered) shareAnswer(key)
  }

  function submit(all = picks) {
    if (!canAnswer) return
    if (areAnswered(all)) void send(() => commands.answerQuestion(inputId, buildAnswers(questions, all)))
    else announce(translate('question.incomplete'))
  }

  /** Answers all picks as they then are; null when nothing may change. */
  function pick(question: UserQuestion, draft: AnswerDraft): Picks | null {
    if (!canAnswer || isUnderWay.current) return null
    const next = new Map(store.getState().picks).set(question.id, draft)
    store.setState({ picks: next })
    // Trying again would send what was picked before.
    setSaid(null)
    return next
  }

  /** A single question needs no button: what is picked is the answer. */
  function settle(question: UserQuestion, draft: AnswerDraft) {
    const next = pick(question, draft)
    if (next && isSingle) submit(next)
  }

  const retry = outcome?.kind === 'not_sent' && canAnswer ? outcome.retry : undefined

  return {
    questions,
    picks,
    pickOf,
    delivered,
    sending,
    isOpen,
    canAnswer,
    isSingle,
    looksAnswered,
    answeredBy: ask.answeredBy,
    /** One line says what the person chose, in place of the questions. */
    isSummedUp: looksAnswered && (delivered || ask.answers !== null) && picks.size > 0,
    isComplete: areAnswered(picks),
    problem: outcome?.message ?? (canAnswer && ask.problem ? redactCredentials(ask.problem) : null),
    retry: retry && (() => void send(retry)),
    submit: () => submit(),
    choose: (question: UserQuestion, label: string) =>
      settle(question, toggleChoice(question, pickOf(question), label)),
    skip: (question: UserQuestion) => settle(question, SKIPPED),
    type: (question: UserQuestion, text: string | null) =>
      void pick(question, setOtherText(question, pickOf(question), text)),
  }
}
