/** Somebody at a page who sends messages until they are taken, answers whatever the agent asks, and has no other way to it. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, pause, systemClock } from '#core/clock.ts'
import { createThreadSession } from '#renderer/foundation/thread/session.ts'
import type { CommandOutcome, ThreadState } from '#renderer/foundation/thread/types.ts'

/** What the test's Engine does for a message; the mark that each ends with is said back. */
const deeds = ['count 60 2', 'say well', 'approve make', 'ask', 'steers 200', 'edit a.txt', 'fail badly', 'hang']

export type Person = ReturnType<typeof sitDown>

/**
 * One session and its store serve everything here. `talk` sends message after message and waits
 * for each turn to end, while a subscription to the same store answers approvals and questions in
 * between. Without that second path a turn that asks something would hold up `talk` until its wait
 * runs out.
 */
export function sitDown(
  host: Pick<HostApi, 'request' | 'subscribe' | 'state' | 'onState'>,
  threadId: string,
  clock: Clock = systemClock,
) {
  const session = createThreadSession({ host, clock, threadId })
  const { store, commands } = session
  const taken: string[] = []
  const problems: string[] = []

  // Resolves at the first state that fulfils `holds`, or rejects after `ms` on the given clock:
  // with a clock ten times as fast, the usual 120 s are 12 s. Either way both the timer and the
  // subscription are ended.
  function until(what: string, holds: (state: ThreadState) => unknown, ms = 120_000) {
    return new Promise<void>((done, failed) => {
      const end = () => {
        cancel()
        off()
      }
      const look = (state: ThreadState) => {
        if (!holds(state)) return
        end()
        done()
      }
      const cancel = clock.after(ms, () => {
        end()
        const { connection, activeTurnId, engineSeq } = store.getState()
        failed(new Error(`Never: ${what}. ${JSON.stringify({ threadId, connection, activeTurnId, engineSeq })}`))
      })
      const off = store.subscribe(look)
      // The present state may already fulfil the condition, and then no change need follow. This
      // look comes last because `end` uses both `cancel` and `off`, which must have been set.
      look(store.getState())
    })
  }

  /** Presses "Try again" as long as there is such a button. */
  async function insist(outcome: Promise<CommandOutcome>) {
    let now = await outcome
    while (now.retry) now = await now.retry()
    return now
  }

  /** Asks and questions are answered as they come, each once. */
  const answered = new Set<string>()
  store.subscribe((state) => {
    for (const { id, state: word, sending } of state.approvals.values()) {
      if (word !== 'waiting' || sending || answered.has(id)) continue
      // Marked before the command goes out, since the store may change while it is under way and
      // bring this listener back to the same id.
      answered.add(id)
      void insist(commands.decideApproval(id, 'allow'))
    }
    for (const { id, closed, questions } of state.userInputs.values()) {
      if (closed || answered.has(id)) continue
      answered.add(id)
      const answers = questions.map(
        (question) => ({ id: question.id, kind: 'choice', label: 'Red', value: 'Red' }) as const,
      )
      void insist(commands.answerQuestion(id, answers))
    }
  })

  // Each attempt at a message carries the same key, so a repeat can be told from a new message.
  // Only `busy` leads to another round, after 100 ms on the given clock; an outcome that is
  // neither that nor `sent` throws and so ends `talk`.
  async function send(prompt: string, key: string) {
    for (;;) {
      const outcome = await insist(commands.sendMessage(prompt, null, null, [], key))
      if (outcome.kind === 'sent') return outcome.turnId!
      if (outcome.kind !== 'busy') throw new Error(`${prompt}: ${outcome.kind} ${outcome.message}`)
      await pause(clock, 100)
    }
  }

  async function say(number: number) {
    // The deeds go round: message 10 takes the third, `approve make`, and sixteen messages use
    // each deed twice.
    const deed = deeds[number % deeds.length]!
    const mark = `${threadId} message ${number}`
    const turnId = await send(`${deed}\nsay ${mark}`, `vl-${mark}`)
    // Noted only once it is sent, and one at a time, so `taken` has the order in which the Engine
    // should list the messages.
    taken.push(mark)
    const isOver = (state: ThreadState) =>
      ['completed', 'failed', 'interrupted'].includes(state.turns.get(turnId)?.status ?? '')
    await until(`${mark} shows`, ({ turns }) => turns.has(turnId))
    if (deed.startsWith('steers')) {
      const words = `${threadId} steer ${number}`
      const outcome = await insist(commands.steer(words))
      // The turn can be over before the steering words reach it, so `dropped` and `no_turn` are no
      // problem; the words are then simply not expected among what was said.
      if (outcome.kind === 'delivered') taken.push(words)
      else if (outcome.kind !== 'dropped' && outcome.kind !== 'no_turn') problems.push(`${words}: ${outcome.kind}`)
    }
    if (deed === 'hang') {
      // The condition also acts: it interrupts at the first look and again at each change of state
      // until the turn is over. One interrupt that comes to nothing therefore doesn't leave the
      // turn hanging.
      await until(`${mark} is stopped`, (state) => {
        if (isOver(state)) return true
        void insist(commands.interrupt())
        return false
      })
    }
    await until(`${mark} ends`, isOver)
  }

  return {
    async talk(messages: number) {
      await session.start()
      for (let number = 0; number < messages; number++) await say(number)
      return { taken, problems }
    },
    /** Once the page knows everything up to that event, what it shows. */
    async shows(seq: number) {
      // Having the event isn't enough; the connection must be live as well before the state is
      // compared.
      await until(
        `event ${seq} is here`,
        ({ engineSeq, connection }) => engineSeq >= seq && connection.state === 'live',
      )
      return essence(store.getState())
    },
    leave: session.stop,
  }
}

/** Everything that Engine and page must agree on. */
export const essence = ({ entries, turns, approvals, userInputs, activeTurnId, engineSeq }: ThreadState) => ({
  engineSeq,
  activeTurnId,
  turns: [...turns.values()].map(({ id, status }) => `${id} ${status}`),
  entries: entries.all.flatMap((entry) => {
    // Tools are compared by status and detail, other entries by their text. An entry that has no
    // text is left out of the comparison.
    if (entry.kind === 'tool') return `${entry.id} ${entry.item.status} ${entry.item.detail}`
    return 'text' in entry ? `${entry.id} ${entry.text}` : []
  }),
  waiting: [...approvals.values()].filter(({ state }) => state === 'waiting').map(({ id }) => id),
  asked: [...userInputs.values()].filter(({ closed }) => !closed).map(({ id }) => id),
})
