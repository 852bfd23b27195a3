/**
 * What a person has chosen and written on the cards of questions. The list draws only what is in view, so it is kept here
 * until a card comes back; for as long as the questions wait it lies in the page's database as well, beside the drafts of
 * the conversation, and goes when they go.
 */
import { createStore, type StoreApi } from 'zustand/vanilla'
import { z } from '#core/schema.ts'
import type { Codec } from '#renderer/foundation/kept/binding.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { mergeTexts } from '#renderer/foundation/kept/mergeTexts.ts'
import { keep, readRecord, writeRecord } from '#renderer/foundation/kept/records.ts'
import type { AnswerDraft, UserQuestion } from '#renderer/foundation/thread/types.ts'
import { lenient, read } from '#core/records/open.ts'

/** By the ids of the questions. */
export type Picks = ReadonlyMap<string, AnswerDraft>

export interface Answering {
  /** Those that the picks are about. What is over may come without them. */
  questions: readonly UserQuestion[]
  picks: Picks
  /** The round of the asking whose answer was taken. */
  sentRound: number | null
  /** It was taken from this card, and not found answered already. */
  delivered: boolean
  /** The person can still change and send it. */
  isOpen: boolean
}

/** Names the card of a question by whose answer it takes, the conversation and the question. */
export const answerKey = (person: string | null, conversation: string, question: string): string =>
  `draft:${draftScope(person, conversation)}:${JSON.stringify(question)}`

const SavedPick = z.object({
  id: z.string(),
  choices: z.array(z.string()),
  other: z.string().nullable(),
  skipped: z.boolean(),
})
type SavedPicks = z.infer<typeof SavedPick>[]

const isSame = (one: AnswerDraft | undefined, other: AnswerDraft | undefined) =>
  JSON.stringify([one?.choices, one?.other, one?.skipped]) ===
  JSON.stringify([other?.choices, other?.other, other?.skipped])

const byId = (picks: SavedPicks) => new Map(picks.map(({ id, ...draft }) => [id, draft]))

/** What was changed on one side only is taken from there. Where both have written, no word gets lost. */
function mergePicks(here: Picks, saved: SavedPicks, before: SavedPicks): Picks {
  const there = byId(saved)
  const known = byId(before)
  const merged = new Map<string, AnswerDraft>()
  for (const id of new Set([...there.keys(), ...here.keys()])) {
    const draft = mergeDrafts(here.get(id), there.get(id), known.get(id))
    if (draft) merged.set(id, draft)
  }
  return merged
}

function mergeDrafts(own?: AnswerDraft, theirs?: AnswerDraft, known?: AnswerDraft): AnswerDraft | undefined {
  if (!own || isSame(own, known)) return theirs
  if (!theirs?.other || !own.other || isSame(theirs, known)) return own
  return { ...own, other: mergeTexts(own.other, theirs.other, known?.other ?? '').replace('\n', ' ') }
}

const codec: Codec<Answering, SavedPicks> = {
  parse: (value) => read(lenient(SavedPick), value),
  encode({ picks, isOpen }) {
    const given = [...picks].filter(([, { choices, other, skipped }]) => choices.length || other || skipped)
    return isOpen && given.length
      ? given.map(([id, { choices, other, skipped }]) => ({ id, choices: [...choices], other, skipped }))
      : null
  },
  // Once it is over, the card says what was answered.
  restore: ({ picks, isOpen }, saved, before) =>
    isOpen ? { picks: mergePicks(picks, saved ?? [], before ?? []) } : {},
  changed: (next, previous) => next.picks !== previous.picks || next.isOpen !== previous.isOpen,
}

const MOST_CARDS = 128

const QuestionPicksCache = new Map<string, StoreApi<Answering>>()

export function answeringOf(key: string): StoreApi<Answering> {
  const store =
    QuestionPicksCache.get(key) ??
    createStore<Answering>(() => ({
      questions: [],
      picks: new Map(),
      sentRound: null,
      delivered: false,
      isOpen: false,
    }))
  // Whoever was asked for last goes last.
  QuestionPicksCache.delete(key)
  QuestionPicksCache.set(key, store)
  const [oldest] = QuestionPicksCache.keys()
  if (oldest !== undefined && QuestionPicksCache.size > MOST_CARDS) QuestionPicksCache.delete(oldest)
  return store
}

const onDisk = new WeakSet<StoreApi<Answering>>()

/** From now on the person's words outlive the page. */
export function openAnswer(key: string): void {
  const store = answeringOf(key)
  if (!store.getState().isOpen) store.setState({ isOpen: true })
  if (onDisk.has(store)) return
  onDisk.add(store)
  keep(store, key, codec)
}

/** The question is answered or gone; perhaps it went while no page was looking. */
export async function closeAnswer(key: string): Promise<void> {
  const store = answeringOf(key)
  if (store.getState().isOpen) store.setState({ isOpen: false })
  if (onDisk.has(store)) return
  const left = await readRecord(key).catch(() => undefined)
  if (left !== undefined && !onDisk.has(store)) await writeRecord(key, null)
}

/** That a question is answered, every window hears from the Engine. With what, it hears from the one that did it. */
const windows = new BroadcastChannel('ridavuz:answers')
windows.onmessage = ({ data: [key, answer] }: MessageEvent<[string, Partial<Answering>]>) =>
  answeringOf(key).setState(answer)

export function shareAnswer(key: string): void {
  const { questions, picks, sentRound, delivered } = answeringOf(key).getState()
  windows.postMessage([key, { questions, picks, sentRound, delivered, isOpen: false }])
}
