/** For tests: a turn in memory, with a person who answers as told. */
import type { Answer, Question } from '#engine/records.ts'
import type { Refusal, ToolStart, Turn } from './provider.ts'

export interface FakeTurnNeeds {
  workspace: string | null
  prompt: string
  /**
   * False refuses as 'denied'; a `Refusal` is handed back as it is. Left out, everything is
   * allowed.
   */
  allow?: boolean | Refusal
  answers?: Answer[] | null
}

/**
 * Put into `rows` when the call begins and filled in as it goes on, so a row without `end` is a
 * call that was never ended.
 */
export interface Row {
  call: ToolStart
  asked?: { kind: string; grantKey: string; trusted: boolean; isAllowed?: boolean }
  refused?: true
  /** What it has shown before its end, in turn. */
  shown: string[]
  end?: { status: string; summary?: string; detail?: string; metadata?: Record<string, unknown> }
}

export function createFakeTurn({ workspace, prompt, allow = true, answers = null }: FakeTurnNeeds) {
  // `over` aborts at either ending, `stopped` only at a stop, so a test can tell apart what may
  // outlive a finished turn.
  const over = new AbortController()
  const stopped = new AbortController()
  const rows: Row[] = []
  const replies: string[] = []
  const pieces: string[] = []
  const questions: Question[] = []
  const steers: string[] = []
  const memory: ReturnType<Turn['memory']['read']> = []
  // Throws the reason of the abort once the turn is over. Writes, new calls and their ends go
  // through it first, so nothing of theirs is recorded after that.
  const alive = () => over.signal.throwIfAborted()

  const turn: Turn = {
    threadId: 'thr_1',
    turnId: 'turn_1',
    kind: 'ordinary',
    workspace,
    prompt,
    images: [],
    model: null,
    effort: null,
    instructions: null,
    makeRoom: null,
    provider: { kind: null, routeId: null },
    memory: {
      // Hands out the live array, which is why `renew` empties it in place.
      read: () => memory,
      add: async (messages) => void memory.push(...messages.map((message) => ({ turn: 'turn_1', message }))),
      async renew(messages) {
        memory.length = 0
        await turn.memory.add(messages)
      },
    },
    history: () => [],
    endedSince: () => [],
    signal: over.signal,
    stopped: stopped.signal,
    posture: () => 'ask',
    isPlanning: () => false,
    namedFiles: () => [],
    hasSteers: () => steers.length > 0,
    // `splice` removes what it returns, so words are taken once, oldest first.
    takeSteers: (most = steers.length) => steers.splice(0, most).map((text) => ({ text })),
    reply() {
      // `push` returns the new length, so one less is this reply's own index; replies written in
      // turns don't mix.
      const at = replies.push('') - 1
      return {
        async write(text) {
          alive()
          pieces.push(text)
          replies[at] += text
        },
        end: async () => alive(),
      }
    },
    async tool(call) {
      alive()
      const row: Row = { call, shown: [] }
      rows.push(row)
      return {
        id: `item_${rows.length}`,
        async allowed({ kind, grantKey, trusted, isAllowed }) {
          // `isAllowed` is left out unless given, so strict comparisons meet no undefined key.
          row.asked = { kind, grantKey, trusted, ...(isAllowed !== undefined && { isAllowed }) }
          if (allow === true) return 'yes'
          row.refused = true
          return allow || 'denied'
        },
        async show(detail) {
          alive()
          row.shown.push(detail)
        },
        async end(result) {
          alive()
          row.end = result
        },
      }
    },
    follow: async () => {},
    async ask(asked) {
      questions.push(...asked)
      return answers
    },
    status: async () => {},
    usage: async () => {},
  }
  return {
    turn,
    rows,
    replies,
    pieces,
    questions,
    steer: (words: string) => void steers.push(words),
    stop() {
      for (const one of [stopped, over]) one.abort(new Error('stopped'))
    },
    /** It has ended by itself. */
    finish: () => over.abort(new Error('done')),
    // Joined anew at each reading, so it includes text written since.
    get said() {
      return replies.join('\n---\n')
    },
  }
}
