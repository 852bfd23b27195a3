/**
 * The computer behind a shared conversation. There is no model here: its agent repeats what it is told, slowly enough to
 * be stopped, steered and queued behind, and says it in the events of an Engine.
 */
import { randomUUID } from 'node:crypto'
import { type Clock, pause } from '#core/clock.ts'
import type { Conversation, Item, Kept, Person, Turn } from '#platform/data.ts'
import { type Answer, ok, problem, text } from '#platform/http/route.ts'
import { authorOf, type Conversations } from './conversations.ts'

/**
 * A prompt that has no turn yet. `entryId` names it in the events and in a later request to steer
 * or drop it.
 */
interface Waiting {
  entryId: string
  prompt: string
  author: Person
}

/**
 * `turn` is the same object that stands in the conversation's `work.turns`, so a change made
 * through either shows in both.
 */
interface Running {
  turn: Turn
  stopped: boolean
  /** What people said meanwhile. */
  steers: string[]
}

export interface ComputersNeeds {
  data: Kept
  conversations: Conversations
  clock: Clock
}

/**
 * The pause after each piece of the reply: 40 pieces take at least a second.
 */
const wordMs = 25

export function createComputers({ data, conversations, clock }: ComputersNeeds) {
  // Both maps are keyed by conversation id and live in memory only. At most one turn runs per
  // conversation; further prompts wait in its queue, oldest first.
  const queues = new Map<string, Waiting[]>()
  const running = new Map<string, Running>()
  const { tell, now } = conversations

  // The empty list is stored on first use, so that a later push or splice works on the kept array
  // and not on a passing one.
  const queueOf = ({ id }: Conversation) => queues.get(id) ?? queues.set(id, []).get(id)!

  // The payload is cloned because turns and items go on changing after they are told; an event has
  // to show them as they were at that moment.
  function say(conversation: Conversation, event: string, turn: Turn, payload: object, item?: Item) {
    const { work } = conversation
    // Numbers run without gaps: the first event has seq 1 and a null `previous_seq`, the second
    // has seq 2 and names 1. A reader can notice a missing one by that.
    const previous = work.seq++
    tell(conversation, 'engine', {
      seq: work.seq,
      previous_seq: previous || null,
      event,
      thread_id: conversation.id,
      turn_id: turn.id,
      ...(item && { item_id: item.id }),
      timestamp: now(),
      payload: structuredClone(payload),
    })
  }

  // Returns the live item, not a copy: `work` lets its `detail` grow, and `endItem` closes the
  // same object.
  function addItem(conversation: Conversation, turn: Turn, kind: Item['kind'], detail: string) {
    const item: Item = {
      id: `item-${randomUUID()}`,
      turn_id: turn.id,
      kind,
      status: 'in_progress',
      summary: detail.slice(0, 200),
      detail,
      started_at: now(),
    }
    conversation.work.items.push(item)
    turn.item_ids.push(item.id)
    say(conversation, 'item.started', turn, { item }, item)
    return item
  }

  // The summary is cut anew because `detail` may have grown since the start; the agent's reply
  // begins empty. Every status other than 'completed' is told as interrupted.
  function endItem(conversation: Conversation, turn: Turn, item: Item, status: Item['status']) {
    Object.assign(item, { status, ended_at: now(), summary: item.detail.slice(0, 200) })
    say(conversation, status === 'completed' ? 'item.completed' : 'item.interrupted', turn, { item }, item)
  }

  /** Answers the turn's id; the work goes on by itself. */
  function start(conversation: Conversation, { entryId, prompt, author }: Waiting) {
    const turn: Turn = {
      id: `turn-${randomUUID()}`,
      thread_id: conversation.id,
      status: 'in_progress',
      item_ids: [],
      input_summary: prompt.slice(0, 200),
      author: authorOf(author),
      created_at: now(),
      started_at: now(),
    }
    const own: Running = { turn, stopped: false, steers: [] }
    // Set before `work` first pauses, so that a prompt arriving meanwhile finds a running turn and
    // queues up instead of starting a second one.
    running.set(conversation.id, own)
    conversation.work.turns.push(turn)
    conversation.preview = prompt.slice(0, 200)
    // First who it is from: pages wait for that before they show a turn.
    const begun = { type: 'queue.started', entryId, engineTurnId: turn.id, author: authorOf(author), timestamp: now() }
    tell(conversation, 'platform', begun, author)
    say(conversation, 'turn.started', turn, { turn })
    // The prompt is an item too, begun and ended at once, which makes it the first in the turn's
    // `item_ids`, ahead of the reply.
    endItem(conversation, turn, addItem(conversation, turn, 'user_message', prompt), 'completed')
    data.save()
    // Not awaited, but it runs up to its first pause right here: the reply's start and its first
    // piece are told before the turn's id is returned.
    void work(conversation, own, prompt)
    return turn.id
  }

  async function work(conversation: Conversation, own: Running, prompt: string) {
    const { turn } = own
    const reply = addItem(conversation, turn, 'agent_message', '')
    // Cuts after each whitespace character and keeps it, so the pieces join to the exact text: "hi
    // there" gives "You ", "said: ", "hi ", "there".
    const words = `You said: ${prompt}`.split(/(?<=\s)/)
    // A stop is noticed between pieces only. One that arrives during the pause takes effect before
    // the next piece is said.
    while (words.length > 0 && !own.stopped) {
      const delta = words.shift()!
      reply.detail += delta
      say(conversation, 'item.delta', turn, { delta, kind: 'agent_message' }, reply)
      await pause(clock, wordMs)
      // Empties the list while reading it, so each steer is said once, behind the words still to
      // come. As this follows the pause, a steer that arrives after the last word still prolongs
      // the reply.
      for (const steer of own.steers.splice(0)) words.push(...`\n\nAnd then: ${steer}`.split(/(?<=\s)/))
    }
    const status = own.stopped ? 'interrupted' : 'completed'
    endItem(conversation, turn, reply, status)
    Object.assign(turn, { status, ended_at: now() })
    say(conversation, 'turn.completed', turn, { turn })
    // Must come before the next `start`, which stores its own entry under the same id. Nothing is
    // awaited from here to there, so no new prompt can get ahead of the queued one.
    running.delete(conversation.id)
    data.save()
    const next = queueOf(conversation).shift()
    if (next) start(conversation, next)
  }

  function answer(conversation: Conversation, more: object = {}): Answer {
    return ok({
      threadId: conversation.id,
      computerId: conversation.computer,
      runtimeThreadId: conversation.id,
      ...more,
    })
  }

  type Request = Record<string, unknown>

  // By the `kind` of an operation. `operate` looks the name up here and passes an empty request if
  // none was given.
  const operations: Record<string, (conversation: Conversation, request: Request, by: Person) => Answer> = {
    turn(conversation, request, author) {
      const prompt = text(request.prompt, 256_000)
      if (prompt === undefined) return problem(422, 'invalid_prompt')
      const entry: Waiting = { entryId: `entry-${randomUUID()}`, prompt, author }
      // An idle conversation starts at once and answers with the turn's id. A busy one answers
      // 'queued' without it, since that turn doesn't exist yet; `queue.started` later links the
      // two ids.
      if (!running.has(conversation.id)) {
        const engineTurnId = start(conversation, entry)
        return answer(conversation, { queued: { entryId: entry.entryId, state: 'started', engineTurnId } })
      }
      queueOf(conversation).push(entry)
      const added = { type: 'queue.added', entryId: entry.entryId, prompt, author: authorOf(author), timestamp: now() }
      tell(conversation, 'platform', added, author)
      return answer(conversation, { queued: { entryId: entry.entryId, state: 'queued' } })
    },
    steer(conversation, request, author) {
      const own = running.get(conversation.id)
      const input = text(request.prompt, 256_000)
      // The caller has to name the turn that runs now. A steer meant for one that has just ended
      // gets 409 and doesn't land in the next.
      if (!own || own.turn.id !== request.turnId || input === undefined) return problem(409, 'turn_not_running')
      own.steers.push(input)
      say(conversation, 'turn.steered', own.turn, { turn_id: own.turn.id, input, author: authorOf(author) })
      return answer(conversation, { result: { turn: own.turn } })
    },
    stop(conversation, request, by) {
      const own = running.get(conversation.id)
      if (!own || own.turn.id !== request.turnId) return problem(409, 'stop_target_not_running')
      // Only raises a flag; `work` ends the reply and the turn when it next looks. That is why the
      // answer says 'requested' and not 'stopped'.
      own.stopped = true
      const asked = {
        type: 'stop.requested',
        kind: 'turn',
        targetId: own.turn.id,
        state: 'requested',
        timestamp: now(),
      }
      tell(conversation, 'platform', asked, by)
      return answer(conversation, { result: { stop: { state: 'requested' } } })
    },
    // Takes a waiting prompt out of the queue. With the action 'steer' its text goes into the
    // running turn; any other action drops it.
    queue(conversation, request, by) {
      const queue = queueOf(conversation)
      const entry = queue.find(({ entryId }) => entryId === request.entryId)
      if (!entry) return problem(404, 'queue_entry_gone')
      queue.splice(queue.indexOf(entry), 1)
      const { entryId } = entry
      const steered = request.action === 'steer'
      tell(
        conversation,
        'platform',
        { type: 'queue.dropped', entryId, reason: steered ? 'steered' : 'dropped', timestamp: now() },
        by,
      )
      if (steered) running.get(conversation.id)?.steers.push(entry.prompt)
      return answer(conversation, { result: { queue: { entry: { entryId, state: steered ? 'steered' : 'dropped' } } } })
    },
    read: (conversation) =>
      answer(conversation, { result: { thread: { model_provider: null, model_provider_id: null } } }),
    inspect(conversation, { resource }) {
      if (resource === 'providers') return answer(conversation, { result: { providers: [] } })
      if (resource === 'composer') return answer(conversation, { result: { skills: [], plugins: [], connectors: [] } })
      return problem(404, 'not_found')
    },
    key: (conversation, { provider }) =>
      answer(conversation, { result: { provider, scope: 'session', backend: 'memory', stored: false } }),
    // Its agent never asks and changes no files.
    approve: () => problem(404, 'not_found'),
    answer: () => problem(404, 'not_found'),
    publish: () => problem(409, 'nothing_to_publish'),
  }

  return {
    isWorking: ({ id }: Conversation) => running.has(id),
    operate(conversation: Conversation, operation: unknown, by: Person): Answer {
      // Without an operation the computer is only woken, and this one never sleeps.
      if (operation === undefined) return answer(conversation)
      const { kind, request } = operation as { kind?: unknown; request?: Request }
      // Own names only: a kind such as 'toString', which every object inherits, gets 422 like any
      // unknown one.
      const operate = Object.hasOwn(operations, String(kind)) ? operations[String(kind)] : undefined
      return operate ? operate(conversation, request ?? {}, by) : problem(422, 'invalid_operation')
    },
    /** All that its agent has done here, as an Engine says it. */
    read(conversation: Conversation): Answer {
      // `latest_seq` is the number of the last event told, so it marks how far this snapshot
      // reaches.
      const { work, id, title, updatedAt } = conversation
      return answer(conversation, {
        result: {
          thread: { id, title, updated_at: updatedAt },
          turns: work.turns,
          items: work.items,
          latest_seq: work.seq,
          pending_approvals: [],
        },
      })
    },
    /** Ends what an earlier run of the platform has left unfinished. */
    tidyUp() {
      // Goes by the stored status alone and doesn't look at `running`, so it has to run before any
      // turn is started: a live one would be closed as well.
      for (const conversation of data.conversations) {
        for (const turn of conversation.work.turns.filter(({ status }) => status === 'in_progress')) {
          for (const item of conversation.work.items) {
            // Items are ended before their turn, in the order `work` keeps too, so no item ends
            // after its turn has been told as completed.
            if (item.turn_id === turn.id && item.status === 'in_progress')
              endItem(conversation, turn, item, 'interrupted')
          }
          Object.assign(turn, { status: 'interrupted', ended_at: now() })
          say(conversation, 'turn.completed', turn, { turn })
        }
      }
    },
  }
}
