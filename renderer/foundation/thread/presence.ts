/** Who else looks at a shared conversation right now, and who is typing. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Clock } from '#core/clock.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import type { Off } from '#core/signal.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { lenient, read, record, someWords } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { ThreadState } from './types.ts'

export interface PresenceEntry {
  /** That of the person. */
  id: string
  typing: boolean
}

const Present = record(() => ({ userId: someWords, typing: z.boolean().catch(false) }))
const PresenceAnswer = record(() => ({ present: lenient(Present) }))

/** Whoever can't be read is left out. */
export const parsePresence = (body: unknown): PresenceEntry[] =>
  (read(PresenceAnswer, body)?.present ?? []).map(({ userId, typing }) => ({ id: userId, typing }))

const nobody: readonly PresenceEntry[] = []

export type PresenceMap = ReturnType<typeof createPresenceMap>

/** Of all conversations of a page; one for the page. */
export function createPresenceMap() {
  const present = new Map<string, readonly PresenceEntry[]>()
  const listeners = new Set<() => void>()
  const presenceOf = (conversationId: string | null | undefined) => present.get(conversationId ?? '') ?? nobody
  return {
    presenceOf,
    subscribePresence(listener: () => void): Off {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    setPresence(conversationId: string, entries: readonly PresenceEntry[]) {
      if (JSON.stringify(entries) === JSON.stringify(presenceOf(conversationId))) return
      if (entries.length) present.set(conversationId, entries)
      else present.delete(conversationId)
      for (const listener of [...listeners]) listener()
    },
  }
}

/** Which people of the conversation are here, and the names of the others who are typing. */
export function presenceSummary(
  entries: readonly PresenceEntry[],
  { people, me }: Pick<ThreadState, 'people' | 'me'>,
): { here: ReadonlySet<string>; typing: string[] } {
  const members = entries.flatMap(({ id, typing }) => {
    const person = people.get(id)
    return person ? [{ ...person, typing }] : []
  })
  return {
    here: new Set(members.map(({ id }) => id)),
    typing: members.flatMap(({ id, name, role, typing }) => (typing && id !== me && role !== 'viewer' ? [name] : [])),
  }
}

export interface PresenceOptions {
  host: Pick<HostApi, 'request'>
  clock: Clock
  /** Where what it hears is kept. */
  presence: Pick<PresenceMap, 'setPresence'>
  conversationId: string
  visible: boolean
  /** Who only reads along never types. */
  canSend: boolean
}

export interface PresenceClient {
  setVisible(visible: boolean): void
  setCanSend(canSend: boolean): void
  setDraft(text: string): void
  stop(): void
}

const restMs = 5000
const whileTypingMs = 3000
/** So long after the last key a person still counts as typing, and the last answer as true. */
const typingMs = 5000
const trustMs = 10_000
const signOfLifeMs = 10_000

/** Tells the others that the person is here and whether they type, as long as the conversation is in view. */
export function createPresenceClient(options: PresenceOptions): PresenceClient {
  const { host, clock, presence, conversationId } = options
  const path = `/v1/threads/${encodePathSegment(conversationId)}/presence`
  let { visible, canSend } = options
  let draft = { text: '', at: Number.NEGATIVE_INFINITY }
  /** What the others were last told, and when. */
  let told = { typing: false, at: Number.NEGATIVE_INFINITY }
  let answeredAt = Number.NEGATIVE_INFINITY
  let stopped = false
  let isTicking = false
  let isWanted = false
  let endTick: Off = () => {}
  let endRecheck: Off = () => {}

  const isTyping = () => canSend && draft.text.trim() !== '' && clock.elapsed() - draft.at < typingMs
  const isWatching = () => visible && !stopped
  const say = (typing: boolean) => host.request({ target: 'platform', method: 'POST', path, body: { typing } })
  const look = () => host.request({ target: 'platform', method: 'GET', path })

  async function tick(): Promise<void> {
    if (!isWatching()) return
    if (isTicking) {
      isWanted = true
      return
    }
    endTick()
    isTicking = true
    isWanted = false
    const now = clock.elapsed()
    const typing = isTyping()
    const speaks = typing || typing !== told.typing || now - told.at >= signOfLifeMs
    const answer = await (speaks ? say(typing) : look()).catch(() => null)
    const isGood = answer !== null && isDone(answer)
    if (speaks && isGood) told = { typing, at: now }
    if (!isWatching()) withdraw()
    else if (isGood) {
      answeredAt = now
      presence.setPresence(conversationId, parsePresence(answer.body))
    } else if (clock.elapsed() - answeredAt >= trustMs) presence.setPresence(conversationId, [])
    isTicking = false
    if (isWatching()) endTick = clock.after(isWanted ? 0 : told.typing ? whileTypingMs : restMs, () => void tick())
  }

  /** Nobody shall wait for words of someone who has left. */
  function withdraw() {
    endTick()
    endRecheck()
    if (!told.typing) return
    told = { ...told, typing: false }
    say(false).catch(() => {})
  }

  const recheck = () => {
    if (isTyping() !== told.typing) void tick()
  }

  void tick()
  return {
    setVisible(now) {
      if (stopped || now === visible) return
      visible = now
      if (visible) void tick()
      else withdraw()
    },
    setCanSend(now) {
      if (stopped || now === canSend) return
      canSend = now
      recheck()
    },
    setDraft(text) {
      if (stopped || text === draft.text) return
      draft = { text, at: clock.elapsed() }
      endRecheck()
      if (visible) endRecheck = clock.after(typingMs + 1, recheck)
      recheck()
    },
    stop() {
      if (stopped) return
      withdraw()
      stopped = true
      presence.setPresence(conversationId, [])
    },
  }
}
