/**
 * The rows of a conversation. A row belongs to its entry: the same entry, with the same things around it, gives the very
 * same row. So one more word of a reply makes one new row, however long the conversation is.
 */
import { unwrapAgentMessage } from '#core/records/agentMessage.ts'
import { formatClockTime } from '#renderer/foundation/texts/formats.ts'
import { localeVersion, translate } from '#renderer/foundation/texts/texts.ts'
import { agentViewByKey } from './agentView.ts'
import { approvalView } from './approvalView.ts'
import { keepFields, remembered, sameItems } from './identity.ts'
import { mcpCardOf } from './mcpCard.ts'
import { askOfInput, askOfItem, isQuestionItem, questionInputId } from './questions.ts'
import { cachedReceipt } from './receipts.ts'
import { soloActor } from './state.ts'
import { toolUseId } from './tools.ts'
import type {
  AgentMessageEntry,
  AgentMessageRow,
  AgentView,
  ApprovalEntry,
  ApprovalRow,
  ApprovalView,
  AutoReviewBlockView,
  DispatchEntry,
  DispatchRow,
  NoticeEntry,
  NoticeRow,
  PersonEntry,
  PersonRow,
  QuestionAsk,
  QuestionEntry,
  QuestionRow,
  ReasoningEntry,
  ReasoningRow,
  ReplyEntry,
  ReplyRow,
  ThreadEntry,
  ThreadState,
  ToolEntry,
  ToolRow,
  TranscriptEntry,
} from './types.ts'
import { extractWebResearch } from './webResearch.ts'

interface Built {
  entries: readonly ThreadEntry[]
  outline: object
  /** One for each entry; null for what isn't shown. */
  rows: readonly (TranscriptEntry | null)[]
  around: readonly unknown[]
  transcript: readonly TranscriptEntry[]
}

/** By the conversation's people, who stay the same object for as long as nobody comes or goes. */
const latest = new WeakMap<ThreadState['people'], Built>()

/** `blocks` are the calls that the automatic reviewer stopped. */
export function transcriptEntries(
  state: ThreadState,
  canAnswer: boolean,
  blocks: readonly AutoReviewBlockView[],
): readonly TranscriptEntry[] {
  const { entries: list, engineSeq, ...others } = state
  const entries = list.all
  const around = [localeVersion(), canAnswer, ...blocks, ...Object.values(others)]
  const before = latest.get(state.people)
  // While words stream in nothing else changes, and a row that stands where it stood needs no second look.
  const isCalm = before !== undefined && sameItems(before.around, around)
  if (isCalm && before.entries === entries) return before.transcript

  if (isCalm && before.outline === list.outline) {
    const grown = withMoreText(before, entries)
    latest.set(state.people, grown)
    return grown.transcript
  }

  const blockOfCall = new Map(blocks.map((block) => [block.toolId, block]))
  const rows = entries.map((entry, at) =>
    isCalm && before.entries[at] === entry ? before.rows[at]! : rowOf(state, entry, canAnswer, blockOfCall),
  )
  const shown = withoutDoubles(state, rows)
  const transcript = before && sameItems(before.transcript, shown) ? before.transcript : shown
  latest.set(state.people, { entries, outline: list.outline, rows, around, transcript })
  return transcript
}

/** Only replies and thoughts are others; of the rest not even the kind is looked at, which is what takes the time. */
function withMoreText(before: Built, entries: readonly ThreadEntry[]): Built {
  let { rows, transcript } = before
  for (let at = entries.length - 1; at >= 0; at--) {
    const entry = entries[at]!
    if (entry === before.entries[at]) continue
    const row = entry.kind === 'reply' ? replyRow(entry) : reasoningRow(entry as ReasoningEntry)
    transcript = transcript.with(transcript.lastIndexOf(rows[at]!), row)
    rows = rows.with(at, row)
  }
  return { ...before, entries, rows, transcript }
}

/** A set of questions stands in the item that asked it, if there is one. */
function withoutDoubles(state: ThreadState, rows: readonly (TranscriptEntry | null)[]): TranscriptEntry[] {
  const asked = new Set<string | null>()
  for (const row of state.userInputs.size ? rows : []) {
    if (row?.kind === 'tool' && row.ask) asked.add(questionInputId(state, row.item))
  }
  return rows.filter(
    (row): row is TranscriptEntry => row !== null && !(row.kind === 'question' && asked.has(row.inputId)),
  )
}

function rowOf(
  state: ThreadState,
  entry: ThreadEntry,
  canAnswer: boolean,
  blockOfCall: ReadonlyMap<string, AutoReviewBlockView>,
): TranscriptEntry | null {
  switch (entry.kind) {
    case 'reply':
      return replyRow(entry)
    case 'reasoning':
      return reasoningRow(entry)
    case 'tool': {
      const { item } = entry
      if (item.metadata?.visibility === 'internal') return null
      const block = blockOfCall.size ? blockOfCall.get(toolUseId(item) ?? String(item.metadata?.tool_result_for)) : null
      return toolRow(entry, isQuestionItem(item) ? sameAsk(item, askOfItem(state, item)) : null, block ?? null)
    }
    case 'person':
      return personRow(entry, ...senderOf(state, entry))
    case 'notice':
      return noticeRow(entry, noticeText(state, entry))
    case 'question': {
      const input = state.userInputs.get(entry.inputId)
      return input ? questionRow(entry, sameAsk(input, askOfInput(state, input)), input.closedAt ?? input.at) : null
    }
    case 'approval': {
      const approval = state.approvals.get(entry.approvalId)
      // Whoever answered second is told so, until the Engine says how it was decided.
      const isShown = approval && !approval.auto && (approval.state !== 'closed' || approval.refused)
      return isShown ? approvalRow(entry, approvalView(state, approval, canAnswer)) : null
    }
    case 'dispatch': {
      const agent = agentViewByKey(state, entry.agentKey, canAnswer)
      return agent && dispatchRow(entry, agent)
    }
    case 'agent_message': {
      const agent = agentViewByKey(state, entry.agentKey, canAnswer)
      return agent && agentMessageRow(entry, agent)
    }
  }
}

const asks = new WeakMap<object, QuestionAsk>()

/** An ask is read off the whole state, so it is new each time; this gives the one before if it says the same. */
function sameAsk(subject: object, now: QuestionAsk): QuestionAsk {
  const ask = keepFields(asks.get(subject), now)
  asks.set(subject, ask)
  return ask
}

/** Whether the person wrote it, and under which name it stands. */
function senderOf(state: ThreadState, { id, turnId, author }: PersonEntry): [you: boolean, name: string | null] {
  const isUnknown =
    state.conversationId !== null &&
    !author &&
    (state.itemAuthors.has(id) || state.turns.get(turnId)?.initialItemId !== id)
  const sender = author ?? (isUnknown ? null : soloActor(state))
  if (sender && sender.id === state.me) return [true, translate('people.you')]
  return [false, author?.name ?? (isUnknown ? translate('people.unknown_sender') : null)]
}

const personRow = remembered((entry: PersonEntry, you: boolean, name: string | null): PersonRow => {
  const { id, text, images, author, at, blocks } = entry
  const peer = entry.sender === undefined ? unwrapAgentMessage(text) : { sender: entry.sender, body: text }
  if (peer) {
    const { sender, body } = peer
    const [writer, time] = [{ id: sender, name: sender }, formatClockTime(at)]
    return { kind: 'person', isFromPeer: true, id, text: body, images, author: writer, name: sender, you: false, time }
  }
  return { kind: 'person', id, text, images, author, name, you, time: formatClockTime(at), ...(blocks && { blocks }) }
})

const replyRow = remembered(({ id, text, streaming, at, blocks }: ReplyEntry): ReplyRow => {
  return { kind: 'reply', id, text, streaming, time: formatClockTime(at), ...(blocks && { blocks }) }
})

const reasoningRow = remembered(({ id, text, streaming, item }: ReasoningEntry): ReasoningRow => {
  const { label } = cachedReceipt(item)
  return { kind: 'reasoning', id, text, streaming, label, startedAt: item.started_at ?? null, hidden: true }
})

const toolRow = remembered(
  ({ id, item }: ToolEntry, ask: QuestionAsk | null, autoReviewBlock: AutoReviewBlockView | null): ToolRow => {
    const card = ask ? null : mcpCardOf(item)
    const blocks = extractWebResearch(item)
    return {
      kind: 'tool',
      id,
      item,
      receipt: cachedReceipt(item),
      ...(ask && { ask }),
      ...(card && { card }),
      ...(blocks && { blocks }),
      ...(autoReviewBlock && { autoReviewBlock }),
    }
  },
)

const questionRow = remembered(({ id, inputId }: QuestionEntry, ask: QuestionAsk, at: string | null): QuestionRow => {
  return { kind: 'question', id, inputId, ask, at }
})

const approvalRow = remembered(({ id }: ApprovalEntry, approval: ApprovalView): ApprovalRow => {
  return { kind: 'approval', id, approval }
})

const dispatchRow = remembered(({ id }: DispatchEntry, agent: AgentView): DispatchRow => {
  return { kind: 'dispatch', id, agent }
})

const agentMessageRow = remembered(({ id, text, at }: AgentMessageEntry, agent: AgentView): AgentMessageRow => {
  return { kind: 'agent_message', id, agent, text, time: formatClockTime(at) }
})

const noticeRow = remembered(({ id, tone, at, refusal }: NoticeEntry, text: string): NoticeRow => {
  return { kind: 'notice', id, tone, text, time: formatClockTime(at), ...(refusal && { refusal }) }
})

export function noticeText(state: ThreadState, { key, vars, subject }: NoticeEntry): string {
  const isMe = subject !== null && subject === state.me
  if (key === 'people.joined_invited' && isMe) return translate('people.you_joined_invited', vars)
  if (key === 'people.joined' && isMe) return translate('people.you_joined', vars)
  if (key === 'people.role_changed') return translate(`${key}.${vars.role ?? 'member'}`, vars)
  if (key === 'notice.stopped' || key === 'notice.stopped_by') {
    return translate(key, { ...vars, title: agentViewByKey(state, subject ?? '')?.title ?? '' })
  }
  return translate(key, vars)
}
