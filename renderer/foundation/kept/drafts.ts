/** The drafts of this page: one store for each place where a message can be written. */
import { createStore, type StoreApi } from 'zustand/vanilla'
import type { Off } from '#core/signal.ts'
import type { AttachmentItem } from '#renderer/foundation/attachments/items.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { CommandOutcome } from '#renderer/foundation/thread/types.ts'
import { type ComposerResult, type Draft, isEmptyDraft, type PreparedDraft } from './draft.ts'
import { asSignedOut, type DraftWords, draftCodec, emptyWords, joinLines, noWords } from './draftRecord.ts'
import { mergeTexts } from './mergeTexts.ts'
import { flushRecord, keep, moveBinding, restRecord } from './records.ts'

export interface DraftState extends DraftWords {
  sending: boolean
  /** Files are being read. */
  preparing: Promise<unknown> | null
  /** The person has finished what they have written: it leaves as soon as it can. Whoever writes on takes that back. */
  leaves: 'send' | 'steer' | null
  /** What was tried last: a retry is one only for the same words. */
  retryDraft: string | null
  retryItems: readonly AttachmentItem[] | null
  /** It came here from another conversation. */
  handedOver: boolean
}

export type DraftStore = StoreApi<DraftState>

const emptyDraft: DraftState = {
  ...emptyWords,
  sending: false,
  preparing: null,
  leaves: null,
  retryDraft: null,
  retryItems: null,
  handedOver: false,
}

/** Names the draft and the queue of a person (null: nobody signed in) and a conversation, or what stands for one. */
export const draftScope = (person: string | null, conversation: string): string =>
  JSON.stringify([person, conversation])

const stores = new Map<string, DraftStore>()

/** The draft of a scope, kept on the disk; without a scope one that isn't. */
export function composerStore(scope?: string): DraftStore {
  const known = scope === undefined ? undefined : stores.get(scope)
  if (known) return known
  const store = createStore<DraftState>(() => emptyDraft)
  store.subscribe((state) => {
    // Whatever stands there next is another message.
    if (state.signedOut && isEmptyDraft(state)) store.setState({ signedOut: null })
  })
  if (scope !== undefined) {
    stores.set(scope, store)
    keep(store, `draft:${scope}`, draftCodec)
  }
  return store
}

export const flushDraft = (scope: string): Promise<boolean> => flushRecord(`draft:${scope}`)

const holders = new Map<string, number>()

/**
 * For whoever shows a draft or moves it. When the last one has let go, large attachments are only on the disk, until the
 * draft is held or flushed again.
 */
export function holdDraft(scope: string): Off {
  const count = (more: number) => holders.set(scope, (holders.get(scope) ?? 0) + more)
  count(1)
  void flushDraft(scope)
  return async () => {
    count(-1)
    await flushDraft(scope)
    const { sending, preparing, retryItems } = composerStore(scope).getState()
    if (!holders.get(scope) && !sending && !preparing && !retryItems) restRecord(`draft:${scope}`)
  }
}

/**
 * Whoever signs in writes on in the same draft, without a break in the word: it is theirs from now on. Their records are on
 * the way already.
 */
export function adoptDrafts(person: string): void {
  for (const [scope, store] of [...stores]) {
    const [owner, conversation] = JSON.parse(scope)
    if (owner !== null) continue
    const theirs = draftScope(person, conversation)
    if (stores.has(theirs) && isEmptyDraft(allOf(store.getState()))) continue
    stores.delete(scope)
    stores.set(theirs, store)
    moveBinding(`draft:${scope}`, `draft:${theirs}`)
    store.setState(asSignedOut)
  }
}

/** A message is on its way, or leaves as soon as it can. */
export const isSendingDraft = ({ sending, leaves }: DraftState): boolean => sending || leaves !== null

/** The scopes of such drafts. */
export const sendingDrafts = (): string[] =>
  [...stores].flatMap(([scope, store]) => (isSendingDraft(store.getState()) ? [scope] : []))

export const composerSending = (): boolean => sendingDrafts().length > 0

const all = new WeakMap<DraftState, Draft>()

/** A message that has come back, and below it what was written since. The same object for the same state. */
function allOf(state: DraftState): Draft {
  const { text, items, next } = state
  if (isEmptyDraft(next)) return state
  const draft = all.get(state) ?? { text: joinLines(text, next.text), items: [...items, ...next.items] }
  all.set(state, draft)
  return draft
}

/** What the person sees and changes. A message that is on its way is no part of it. */
export const written = (state: DraftState): Draft => (state.sending ? state.next : allOf(state))

/**
 * The draft after somebody has written. Other words are another message: they go under a new key, and what went wrong before
 * is no longer about them. Whoever only writes on below a message that came back leaves that as it is.
 */
export function rewritten(state: DraftState, change: Partial<Draft>): Partial<DraftState> {
  const { text, items } = { ...written(state), ...change }
  const { sending, next } = state
  const leaves = change.text === undefined ? state.leaves : null
  if (sending) return { next: { text, items }, leaves }
  const above = state.text && !isEmptyDraft(next) ? `${state.text}\n` : null
  if (above && !change.items && change.text?.startsWith(above)) {
    return { next: { text: text.slice(above.length), items: next.items }, leaves }
  }
  return { text, items, next: noWords, leaves, operationKey: null, problem: null, handedOver: false }
}

const holds = (state: DraftState, { text, items }: Draft) => state.text === text && state.items === items

/** Empties a draft that was sent, unless somebody has changed it. What was written since stays. */
export function clearIfSame(store: DraftStore, draft: PreparedDraft): void {
  const state = store.getState()
  if (state.operationKey !== draft.operationKey || !holds(state, draft)) return
  const { sending, preparing, leaves, next } = state
  store.setState({ ...emptyDraft, sending, preparing, leaves, next })
}

/** Takes a message that was sent out of its draft. What another window has added to it meanwhile stays. */
export function takeOutSent(store: DraftStore, sent: Draft): void {
  const { text, items, sending, preparing, leaves, next, problem } = store.getState()
  store.setState({
    ...emptyDraft,
    text: mergeTexts(text, '', sent.text).trim(),
    items: items.filter(({ id }) => !sent.items.some((item) => item.id === id)),
    ...{ sending, preparing, leaves, next, problem },
  })
}

/** After a send, however it has ended. When nothing of the message is left, the next one takes its place. */
export function endSending(store: DraftStore): void {
  const state = store.getState()
  const moves = isEmptyDraft(state) && !isEmptyDraft(state.next)
  store.setState({ sending: false, ...(moves && { ...state.next, next: noWords }) })
}

/**
 * Gives a draft the key under which it is sent, and has both on the disk before anything leaves. Null when they aren't,
 * or when the draft has changed meanwhile.
 */
export async function prepareDraft(scope: string, { text, items }: Draft): Promise<PreparedDraft | null> {
  const store = composerStore(scope)
  if (!(await flushDraft(scope)) || !holds(store.getState(), { text, items })) return null
  const operationKey = store.getState().operationKey ?? newOperationKey()
  store.setState({ operationKey })
  const isKept = await flushDraft(scope)
  return isKept && store.getState().operationKey === operationKey ? { text, items, operationKey } : null
}

export function composerOutcome(outcome: CommandOutcome): ComposerResult {
  const { kind, message, retry } = outcome
  if (kind === 'sent' || kind === 'queued') return { kind: 'ok' }
  const canRetry = retry && (kind === 'stale' || kind === 'not_sent' || kind === 'unconfirmed')
  const again = canRetry && { retry: async () => composerOutcome(await retry()) }
  return { kind: kind === 'unconfirmed' ? kind : 'error', message, ...again }
}
