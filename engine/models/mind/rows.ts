/** Shows what the model says while it says it. */
import type { Clock } from '#core/clock.ts'
import type { TextItem, Turn } from '#engine/agent/provider.ts'
import { repeatedLength } from './joint.ts'

/** Each piece that is stored costs as much as thirty that wait for it. So there is so much time between two of them. */
const gatherMs = 40
/** So many letters tell whether the model begins again with what stands there already. */
const enoughToCompare = 80

export interface Rows {
  think(text: string): void
  /** It goes on with what was said last, unless it `isNew` or comes after a thought. */
  say(text: string, isNew?: boolean): Promise<void>
  /** Something else comes next, or nothing. */
  end(): Promise<void>
  /** The answer broke off here; what is said next goes on with the same reply. */
  breakOff(): Promise<void>
  /** Throws what the store has thrown, which is no failure of the model. */
  throwIfUnwritten(): void
}

/** For what the person isn't shown. */
export const noRows: Rows = {
  think() {},
  async say() {},
  async end() {},
  async breakOff() {},
  throwIfUnwritten() {},
}

export function createRows(turn: Pick<Turn, 'reply'>, clock: Clock): Rows {
  let reply: ReturnType<typeof createRow> | null = null
  /** What stands in the reply that was broken off, until the model goes on with it. */
  let before: string | null = null
  let thought: ReturnType<typeof createRow> | null = null

  async function endThought() {
    await thought?.end()
    thought = null
  }

  return {
    think(text) {
      // A reply that waits to go on keeps its place at the end.
      if (before === null) (thought ??= createRow(turn.reply('agent_reasoning'), clock)).write(text)
    },
    async say(text, isNew = false) {
      const isNext = isNew || thought !== null
      await endThought()
      if (before !== null) {
        reply?.goOnAfter(before)
        before = null
      } else if (isNext) {
        await reply?.end()
        reply = null
      }
      reply ??= createRow(turn.reply(), clock)
      reply.write(text)
    },
    async end() {
      await endThought()
      await reply?.end()
      reply = before = null
    },
    async breakOff() {
      await endThought()
      if (reply) before = await reply.all()
    },
    throwIfUnwritten() {
      for (const row of [thought, reply]) row?.throwIfUnwritten()
    },
  }
}

/** One text. Without a word in it, nobody sees it. */
function createRow(item: TextItem, clock: Clock) {
  let text = ''
  let waiting = ''
  let comparing: string | null = null
  let cancel: (() => void) | null = null
  let writing = Promise.resolve()
  let failure: { error: unknown } | null = null
  let flushed = Number.NEGATIVE_INFINITY

  function flush() {
    cancel?.()
    cancel = null
    flushed = clock.elapsed()
    if (!waiting.trim() && !text) return
    const more = text ? waiting : waiting.trimStart()
    waiting = ''
    text += more
    if (more) writing = item.write(more).catch((error) => void (failure ??= { error }))
  }

  function compare() {
    if (comparing === null) return
    waiting = waiting.slice(repeatedLength(comparing, waiting))
    comparing = null
  }

  function throwIfUnwritten() {
    if (failure) throw failure.error
  }

  async function settle() {
    compare()
    flush()
    await writing
    throwIfUnwritten()
  }

  return {
    throwIfUnwritten,
    write(more: string) {
      throwIfUnwritten()
      waiting += more
      if (comparing !== null && waiting.length < enoughToCompare) return
      compare()
      const rest = text ? flushed + gatherMs - clock.elapsed() : 0
      if (rest <= 0) flush()
      else cancel ??= clock.after(rest, flush)
    },
    goOnAfter(before: string) {
      comparing = before
    },
    async end() {
      await settle()
      await item.end()
    },
    async all() {
      await settle()
      return text
    },
  }
}
