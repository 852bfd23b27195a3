/** The transcript: what becomes an entry, and where it goes. */
import { runtimeImages } from '#renderer/foundation/wire/images.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { Author } from '#core/engine/turns.ts'
import { read } from '#core/records/open.ts'
import { withTurn } from './state.ts'
import { isLive, isTodoTool, toolUseId } from './tools.ts'
import type { NoticeEntry, PersonEntry, ReplyEntry, ThreadEntry, ThreadState } from './types.ts'
import { extractWebResearch, mergeWebResearch } from './webResearch.ts'

/** Puts an entry in the place of the one with its id; a new one after `anchor`, or at the end. */
export function upsertEntry(state: ThreadState, entry: ThreadEntry, anchor: string | null = null): ThreadState {
  return { ...noteFirstMessage(state, entry), entries: state.entries.put(entry, anchor) }
}

export function removeEntry(state: ThreadState, id: string): ThreadState {
  const entries = state.entries.without(id)
  return entries === state.entries ? state : { ...state, entries }
}

/** In a shared conversation the turn's first message is its author's; later ones are other people's words for it. */
function noteFirstMessage(state: ThreadState, entry: ThreadEntry): ThreadState {
  if (entry.kind !== 'person' || !state.conversationId) return state
  const turn = state.turns.get(entry.turnId)
  if (!turn || turn.initialItemId || state.itemAuthors.has(entry.id)) return state
  return { ...state, turns: withTurn(state.turns, { ...turn, initialItemId: entry.id }) }
}

export function addNotice(
  state: ThreadState,
  notice: Pick<NoticeEntry, 'id' | 'key' | 'at'> & Partial<NoticeEntry>,
  anchor: string | null = null,
): ThreadState {
  return upsertEntry(state, { kind: 'notice', tone: 'info', vars: {}, subject: null, ...notice }, anchor)
}

/** The last item of that call. */
export function toolEntryForCall({ entries }: ThreadState, callId: string | null | undefined): string | null {
  if (!callId) return null
  return entries.all.findLast((entry) => entry.kind === 'tool' && toolUseId(entry.item) === callId)?.id ?? null
}

export function lastEntryOfTurn({ entries }: ThreadState, turnId: string | null | undefined): string | null {
  if (!turnId) return null
  return entries.all.findLast((entry) => 'turnId' in entry && entry.turnId === turnId)?.id ?? null
}

/** Status lines that say in words what the state knows already. */
const isEcho = ({ kind, summary }: EngineItem) =>
  kind === 'status' && /^(?:Sub-agent |Steer input accepted: )/.test(summary)

/** `fallbackAt` is the time of who doesn't say when it began. Null is for items that the transcript leaves out. */
export function entryFromItem(state: ThreadState, item: EngineItem, fallbackAt: string | null): ThreadEntry | null {
  if (isEcho(item)) return null
  const { id, turn_id: turnId, kind } = item
  const text = item.detail ?? item.summary
  const at = item.started_at ?? fallbackAt
  const streaming = isLive(item)
  if (kind === 'agent_reasoning') return { kind: 'reasoning', id, turnId, text, streaming, item }
  if (kind === 'agent_message') return { kind: 'reply', id, turnId, text, streaming, at, ...blocksOf(item) }
  if (kind !== 'user_message') return { kind: 'tool', id, turnId, item }

  if (item.status === 'canceled') return null
  if (item.metadata?.input_provenance === 'async_completion_wake') {
    return { kind: 'notice', id, tone: 'info', key: 'notice.background_finished', vars: {}, subject: null, at }
  }
  const images = runtimeImages(item)
  const author = authorOf(state, item)
  const sender = item.metadata?.agent_sender
  const by = { author, ...(typeof sender === 'string' && { sender }) }
  return { kind: 'person', id, turnId, text: withoutTurnMeta(text), images, ...by, at, ...blocksOf(item) }
}

function blocksOf(item: EngineItem) {
  const blocks = extractWebResearch(item)
  return blocks ? { blocks } : {}
}

function authorOf({ itemAuthors, turns, conversationId }: ThreadState, { id, turn_id, metadata }: EngineItem) {
  const author = read(Author, metadata?.author)
  // What somebody has said alone in the cloud is the person's own once it is here.
  if (author) return conversationId === null && author.alone ? null : author
  const known = itemAuthors.get(id)
  if (known !== undefined) return known
  const turn = turns.get(turn_id)
  const first = !conversationId || !turn?.initialItemId || turn.initialItemId === id
  return (first && turn?.author) || null
}

const metaTag = /<turn_meta(?:\s[^<>]*)?>|<\/turn_meta>/gi

/** What an agent's program told the model between the person's words isn't theirs. */
export function withoutTurnMeta(text: string): string {
  if (!/<turn_meta/i.test(text)) return text
  let words = ''
  let from = 0
  let opened = -1
  for (const { 0: tag, index } of text.matchAll(metaTag)) {
    if (tag[1] !== '/') {
      if (opened < 0) opened = index
    } else if (opened >= 0) {
      words += text.slice(from, opened)
      from = index + tag.length
      opened = -1
    }
  }
  return (words + text.slice(from)).trim()
}

/** Puts what an item has become into the transcript. What was streamed stays when its end comes without the text. */
export function applyItem(before: ThreadState, item: EngineItem, at: string | null): ThreadState {
  const isTodo = isTodoTool(item.metadata?.tool_name)
  const state = isTodo ? { ...before, todoRevision: before.todoRevision + 1 } : before
  const entry = entryFromItem(state, item, at)
  if (!entry) return state
  const old = state.entries.get(entry.id)
  if (old?.kind === 'reasoning' && entry.kind === 'reasoning') {
    return upsertEntry(state, { ...entry, text: entry.text || old.text })
  }
  if (old?.kind === 'reply' && entry.kind === 'reply') {
    return upsertEntry(state, withOlderBlocks({ ...entry, text: entry.text || old.text }, old))
  }
  if (old?.kind === 'person' && entry.kind === 'person') return upsertEntry(state, withOlderBlocks(entry, old))
  return upsertEntry(state, entry)
}

function withOlderBlocks<Entry extends ReplyEntry | PersonEntry>(entry: Entry, old: Entry): Entry {
  const blocks = mergeWebResearch(old.blocks, entry.blocks)
  return blocks ? { ...entry, blocks } : entry
}

/** Nothing more comes for what this turn was writing. */
export function stopStreaming(state: ThreadState, turnId: string): ThreadState {
  const entries = state.entries.map((entry) => {
    const streams = (entry.kind === 'reply' || entry.kind === 'reasoning') && entry.streaming
    return streams && entry.turnId === turnId ? { ...entry, streaming: false } : entry
  })
  return entries === state.entries ? state : { ...state, entries }
}
