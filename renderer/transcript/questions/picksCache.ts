/** The list draws only what is in view. What the person had chosen on a card is kept here until it comes back. */
import { createSignal, type Off } from '#core/signal.ts'
import type { AnswerDraft, UserQuestion } from '#renderer/foundation/thread/types.ts'

/** By the ids of the questions. */
export type Picks = ReadonlyMap<string, AnswerDraft>

export interface Answering {
  picks: Picks
  /** The round of the asking whose answer was taken. */
  sentRound: number | null
  /** It was taken from this card, and not found answered already. */
  delivered: boolean
}

export interface KeptPicks extends Answering {
  questions: readonly UserQuestion[]
}

const MOST_CARDS = 128

const QuestionPicksCache = new Map<string, KeptPicks>()

export const keptPicks = (key: string): KeptPicks =>
  QuestionPicksCache.get(key) ?? { questions: [], picks: new Map(), sentRound: null, delivered: false }

export function keepPicks(key: string, kept: KeptPicks): void {
  QuestionPicksCache.delete(key)
  QuestionPicksCache.set(key, kept)
  const [oldest] = QuestionPicksCache.keys()
  if (oldest !== undefined && QuestionPicksCache.size > MOST_CARDS) QuestionPicksCache.delete(oldest)
}

/** That a question is answered, every window hears from the Engine. With what, it hears from the one that did it. */
const windows = new BroadcastChannel('ridavuz:answers')
const answeredElsewhere = createSignal<[key: string]>()

windows.onmessage = ({ data: [key, kept] }: MessageEvent<[string, KeptPicks]>) => {
  keepPicks(key, kept)
  answeredElsewhere.tell(key)
}

export const shareAnswer = (key: string): void => windows.postMessage([key, keptPicks(key)])

export const followAnswer = (key: string, heard: (answering: Answering) => void): Off =>
  answeredElsewhere.on((answered) => answered === key && heard(keptPicks(key)))
