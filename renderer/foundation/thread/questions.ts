/** Questions that the agent asks the person: reading them, drafting answers, and telling which still wait. */
import { z } from '#core/schema.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { Author } from '#core/engine/turns.ts'
import { orAbsent, read, record, someWords, words } from '#core/records/open.ts'
import { AnswerBody, type QuestionAnswer } from '#core/engine/asks.ts'
import { clip } from './clip.ts'
import { isLive, itemToolName, parseJsonText, toolUseId } from './tools.ts'
import type {
  AnswerDraft,
  PendingQuestion,
  QuestionAsk,
  QuestionGist,
  QuestionOption,
  ThreadState,
  ThreadUserInput,
  ToolEntry,
  UserQuestion,
} from './types.ts'

export const QUESTION_TOOL = 'request_user_input'
export const isQuestionItem = (item: EngineItem) => itemToolName(item) === QUESTION_TOOL

/**
 * A value of another type reads as absent instead of failing the question: `'yes'` ends up as not
 * set.
 */
const flag = orAbsent(z.boolean())
/** Models also write an option as its label alone. */
const Option = z.union([
  record(() => ({ label: someWords, description: orAbsent(words) })),
  someWords.transform((label) => ({ label, description: undefined })),
])
/**
 * Only `id` has to be there. `options` may be missing or null, but a list that is there must be
 * readable throughout: one bad option refuses the question, and with it the set.
 */
const Question = record(() => ({
  id: someWords,
  header: orAbsent(words),
  question: orAbsent(words),
  detail: orAbsent(words),
  intent: orAbsent(record(() => ({ kind: words, approve: orAbsent(words) }))),
  options: z.array(Option).nullish(),
  multi_select: flag,
  allow_free_text: flag,
}))
const Request = record(() => ({ require_typed_answers: flag, questions: z.array(Question).min(1) }))

/** None when the request can't be read: a set with one question less would be answered wrongly. */
export function parseQuestions(request: unknown): UserQuestion[] {
  // A request that can't be read falls through `{}` to an empty list, so callers test the length
  // and need no catch.
  const { questions = [], require_typed_answers } =
    read(Request, typeof request === 'string' ? parseJsonText(request) : request) ?? {}
  // An empty header becomes null, an absent question an empty text. From the detail only whole
  // blank lines at the start are cut, because trimming it would shift the first line of indented
  // code. Free text is off only when typed answers are required and `allow_free_text` isn't true.
  return questions.map(({ id, header, question, detail, intent, options, multi_select, allow_free_text }) => ({
    id,
    header: header?.trim() || null,
    text: question?.trim() ?? '',
    detail: detail?.trim() ? detail.replace(/^(?:[^\S\n]*\n)+/, '').trimEnd() : null,
    approve: (intent?.kind === 'plan-review' && intent.approve) || null,
    options: (options ?? []).map(readOption),
    multi: multi_select === true,
    other: require_typed_answers !== true || allow_free_text === true,
  }))
}

/**
 * `label` is what choices and answers are matched by and must stay as it came, spaces included.
 * `text` is for showing.
 */
function readOption({ label, description }: z.infer<typeof Option>): QuestionOption {
  // The mark has to end the label, in plain or full-width brackets. In `Yes (Recommended) ` it is
  // found at 4, and the four characters before it trim to `Yes`. Without a mark the slice takes
  // the whole label.
  const mark = /[(（]\s*(?:recommended|推荐|推薦)\s*[)）]\s*$/i.exec(label)
  return {
    label,
    text: label.slice(0, mark?.index).trim() || label,
    description: description?.trim() || null,
    recommended: mark !== null,
  }
}

/**
 * Weak keys let an item be collected together with its questions. Changing an item in place would
 * leave the old questions here.
 */
const parsed = new WeakMap<EngineItem, UserQuestion[]>()

/** What the item itself asks; an item that is replaced is a new object. */
export function questionsOfItem(item: EngineItem): UserQuestion[] {
  // An empty list is truthy, so an item that can't be read is parsed once as well.
  let questions = parsed.get(item)
  if (!questions) parsed.set(item, (questions = parseQuestions(item.metadata?.tool_input ?? item.detail)))
  return questions
}

/**
 * Shared by all who start a draft, so it must not be changed in place. The functions below build
 * new objects and arrays.
 */
export const EMPTY_DRAFT: AnswerDraft = { choices: [], other: null, skipped: false }

/** Choosing one of several that exclude each other takes the typed answer back as well. */
export function toggleChoice(question: UserQuestion, draft: AnswerDraft, label: string): AnswerDraft {
  // Choosing the same label again leaves it chosen; a single choice isn't switched off by a second
  // click.
  if (!question.multi) return { choices: [label], other: null, skipped: false }
  const rest = draft.choices.filter((choice) => choice !== label)
  // A shorter rest means that the label was chosen and now goes. Otherwise it is put at the end,
  // so the draft keeps the order of the clicks.
  const choices = rest.length < draft.choices.length ? rest : [...rest, label]
  return { ...draft, choices, skipped: false }
}

export function setOtherText(question: UserQuestion, draft: AnswerDraft, other: string | null): AnswerDraft {
  // Taking the text back with null leaves a single choice alone. Any string clears it, even an
  // empty one.
  const keeps = question.multi || other === null
  return { choices: keeps ? draft.choices : [], other, skipped: false }
}

/**
 * Skipping counts as an answer. Text counts only when it isn't blank and the question allows it.
 */
export const isDraftAnswered = (question: UserQuestion, draft: AnswerDraft | undefined) =>
  Boolean(draft && (draft.skipped || draft.choices.length || (question.other && draft.other?.trim())))

/** `drafts` by the ids of the questions. */
export const buildAnswers = (
  questions: readonly UserQuestion[],
  drafts: ReadonlyMap<string, AnswerDraft>,
): QuestionAnswer[] => questions.flatMap((question) => answersTo(question, drafts.get(question.id) ?? EMPTY_DRAFT))

function answersTo({ id, options, multi, other }: UserQuestion, draft: AnswerDraft): QuestionAnswer[] {
  const typed = (other && draft.other?.trim()) || ''
  // Going through the options rather than the choices gives the order in which they were offered,
  // and drops labels that are no longer among them.
  const chosen = options.map(({ label }) => label).filter((label) => draft.choices.includes(label))
  // With a single answer the typed text wins over a choice. Of several choices left in such a
  // draft, the first on offer is taken: `B, A` gives `A`.
  const labels = multi ? chosen : typed ? [] : chosen.slice(0, 1)
  // Skipping wins over whatever else the draft holds. A question without a usable answer is told
  // as skipped too, so each question yields at least one answer.
  if (draft.skipped || (!labels.length && !typed)) return [{ id, kind: 'skipped', label: '', value: '' }]
  return [
    ...labels.map((label) => ({ id, kind: 'choice' as const, label, value: label })),
    ...(typed ? [{ id, kind: 'custom' as const, label: '', value: typed }] : []),
  ]
}

/** The set that an item asked: by the id of its call, else by the same questions in the same turn. */
export function userInputOfItem(state: ThreadState, item: EngineItem): ThreadUserInput | null {
  const known = state.userInputs.get(toolUseId(item) ?? '')
  if (known) return known
  const ids = questionsOfItem(item).map(({ id }) => id)
  if (!ids.length) return null
  for (const input of state.userInputs.values()) {
    // The same ids in the same order, and as many of them. Texts and options aren't compared, so
    // the turn has to match as well.
    const same = input.questions.length === ids.length && input.questions.every(({ id }, at) => id === ids[at])
    if (same && input.turnId === item.turn_id) return input
  }
  return null
}

export const questionInputId = (state: ThreadState, item: EngineItem) =>
  isQuestionItem(item) ? (userInputOfItem(state, item)?.id ?? null) : null

/** The items of a turn that asked something. Words that came while it ran don't answer what still waits. */
export function questionItemsOfTurn(state: ThreadState, turnId: string): ToolEntry[] {
  const entries = state.entries.all
  const first = state.turns.get(turnId)?.initialItemId
  const found: ToolEntry[] = []
  // Walks back from the newest entry and stops at the item the turn began with, so earlier turns
  // needn't be read. When that item isn't known, the walk goes to the very start.
  for (let at = entries.length - 1; at >= 0; at--) {
    const entry = entries[at]!
    if (!('turnId' in entry) || entry.turnId !== turnId) continue
    if (entry.id === first) break
    if (entry.kind === 'tool' && isQuestionItem(entry.item)) found.push(entry)
  }
  return found.reverse()
}

/** The item that stands for a set in the transcript. Without one the set has an entry of its own. */
export const questionToolEntry = (state: ThreadState, input: ThreadUserInput) =>
  questionItemsOfTurn(state, input.turnId).find(({ item }) => userInputOfItem(state, item) === input) ?? null

export const questionEntryId = (inputId: string) => `question:${inputId}`

/**
 * An ask that is over has no input id, so there is nothing left to send an answer to.
 */
const over = (questions: readonly UserQuestion[], answered: boolean): QuestionAsk => ({
  inputId: null,
  questions,
  state: answered ? 'answered' : 'not_answered',
  answers: null,
  answeredBy: null,
  round: 0,
  problem: null,
})

/**
 * `seq` serves as the round, so the same set asked a second time can be told from the first.
 */
const waiting = ({ id, seq, problem }: ThreadUserInput, questions: readonly UserQuestion[]): QuestionAsk => ({
  inputId: id,
  questions,
  state: 'waiting',
  answers: null,
  answeredBy: null,
  round: seq,
  problem,
})

/** The other way round than `buildAnswers`. */
function answersOfItem({ detail }: EngineItem): QuestionAsk['answers'] {
  const given = detail ? read(AnswerBody, parseJsonText(detail)) : null
  if (!given) return null
  const drafts = new Map<string, AnswerDraft>()
  // Several answers to one question are folded into one draft: the choices Red and Blue and the
  // custom text Green become `choices: [Red, Blue]` with `other: Green`. The spread makes a new
  // array each time, which keeps `EMPTY_DRAFT` untouched.
  for (const { id, kind, value } of given.answers) {
    const { choices, other } = drafts.get(id) ?? EMPTY_DRAFT
    drafts.set(id, {
      choices: kind === 'choice' ? [...choices, value] : choices,
      other: kind === 'custom' ? value : other,
      skipped: kind === 'skipped',
    })
  }
  return drafts
}

function answererOf({ me, conversationId }: ThreadState, { metadata }: EngineItem): string | null {
  const author = read(Author, metadata?.answered_by)
  // Without a conversation id there is no `me` to compare with, and the author's own `alone`
  // decides.
  const isOwn = author && (conversationId === null ? author.alone : author.id === me)
  return author && !isOwn ? author.name : null
}

/**
 * The order of the checks decides. Answers kept in the item win over the state, a closed set wins
 * over a stopping turn, and only then can a live item still wait.
 */
export function askOfItem(state: ThreadState, item: EngineItem): QuestionAsk {
  const input = userInputOfItem(state, item)
  const own = questionsOfItem(item)
  // The item's own questions come first; those of the set step in when the item's input can't be
  // read.
  const questions = own.length ? own : (input?.questions ?? [])
  const answers = answersOfItem(item)
  if (answers) return { ...over(questions, true), answers, answeredBy: answererOf(state, item) }
  if (input?.closed) return over(questions, input.closed === 'answered')
  if (isLive(item) && state.stoppingTurnId !== item.turn_id) {
    if (input) return waiting(input, questions)
    // The item is here before the Engine has said that it waits.
    if (state.activeTurnId === item.turn_id)
      return { ...over(questions, false), state: 'waiting', inputId: toolUseId(item) }
  }
  // A completed item counts as answered even when its detail holds no readable answers. Any other
  // end counts as not answered.
  return over(questions, item.status === 'completed')
}

export function askOfInput(state: ThreadState, input: ThreadUserInput): QuestionAsk {
  // Looked at before the stopping turn, so a set that was answered stays answered while its turn
  // is being stopped.
  if (input.closed) return over(input.questions, input.closed === 'answered')
  return isStopping(state, input) ? over(input.questions, false) : waiting(input, input.questions)
}

const isStopping = ({ stoppingTurnId }: ThreadState, { turnId }: ThreadUserInput) =>
  stoppingTurnId !== null && stoppingTurnId === turnId

/**
 * A cut right after a space would leave that space before the mark.
 */
const short = (text: string, length: number) => clip(text, length).replace(/\s+…$/, '…')

export function questionGist(inputId: string, questions: readonly UserQuestion[]): QuestionGist | null {
  const first = questions[0]
  const text = short(first?.text || first?.header || '', 180)
  // Without a text or a header in the first question there is nothing to show, even when later
  // questions have one.
  if (!first || !text) return null
  return {
    inputId,
    header: first.header && short(first.header, 40),
    text,
    options: first.options.slice(0, 10).map((option) => short(option.text, 80)),
    count: questions.length,
  }
}

/** The question that waits for the person, the oldest first. */
export function pendingQuestion(state: ThreadState): PendingQuestion | null {
  const open = [...state.userInputs.values()].filter((input) => !input.closed && !isStopping(state, input))
  // The lowest `seq` was asked first. The filter above made a new array, so sorting doesn't touch
  // the state.
  for (const input of open.sort((a, b) => a.seq - b.seq)) {
    const item = questionToolEntry(state, input)?.item
    if (item) {
      // The set is still open here, but its item is done, so the next one gets its turn.
      if (!isLive(item)) continue
      const questions = input.questions.length ? input.questions : questionsOfItem(item)
      const questionId = toolUseId(item) ?? input.id
      return {
        questionId,
        agentId: input.agentId,
        since: item.started_at ?? null,
        gist: questionGist(input.id, questions),
      }
    }
    // With neither an item nor an entry of its own the set has no place in the transcript, and it
    // is passed over.
    if (!state.entries.has(questionEntryId(input.id))) continue
    const { id, agentId, at, questions } = input
    return { questionId: id, agentId, since: at, gist: questionGist(id, questions) }
  }

  // No set qualified. An item of the running turn may still have asked before its set arrived, so
  // the items are searched as well, the oldest first.
  const { activeTurnId, stoppingTurnId } = state
  if (!activeTurnId || stoppingTurnId === activeTurnId) return null
  for (const { item } of questionItemsOfTurn(state, activeTurnId)) {
    const questionId = toolUseId(item)
    // Without a call id an answer couldn't be addressed. A closed set rules its item out, even
    // while the item itself still counts as live.
    if (!questionId || !isLive(item) || userInputOfItem(state, item)?.closed) continue
    const gist = questionGist(questionId, questionsOfItem(item))
    return { questionId, agentId: null, since: item.started_at ?? null, gist }
  }
  return null
}
