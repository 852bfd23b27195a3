/** What people ask of the computer behind a conversation, each as far as their role goes. */
import { randomUUID } from 'node:crypto'
import type { ListedApproval } from '#core/engine/asks.ts'
import { isForPeople } from '#core/people/forPeople.ts'
import type { Person } from '#platform/account/people.ts'
import type { Conversation, Conversations, Role } from '#platform/conversations/conversations.ts'
import { type Answer, ok, problem, text } from '#platform/http/route.ts'
import type { Organizations } from '#platform/organizations/organizations.ts'
import type { Store } from '#platform/store/store.ts'
import { ask, isDone, type Told, withoutBrief } from './ask.ts'
import type { Computers } from './computers.ts'
import type { Files } from './files.ts'
import type { Machine } from './machine.ts'
import type { Way } from './guidance.ts'
import type { Talk } from './talk.ts'

/**
 * Checks what a person asks of a conversation's computer against their role, passes it on to the
 * Engine there, and wraps what comes back in an answer. operate looks at the role first and then
 * at the kind: waking, queue changes and steering need no machine looked up here, a turn needs one
 * at hand, and the rest also wait until talk has settled and knows a way to the thread. Only then
 * does an entry of the operations table run. read is a separate entrance, whose result is null
 * when there is no way to the thread.
 */
type Request = Record<string, unknown>

/**
 * What the entries of both tables are called with. operate joins its own arguments with the way
 * that talk gives, so machine and thread belong together and are there whenever an entry runs.
 */
interface Asked {
  conversation: Conversation
  request: Request
  by: Person
  role: Role
  /** Of the conversation there. */
  thread: string
  machine: Machine
}

export interface OperationsNeeds {
  store: Store
  conversations: Conversations
  computers: Computers
  talk: Talk
  files: Files
  organizations: Organizations
}

const notAllowed = problem(403, 'not_allowed')
/**
 * Told when there is no machine or no way to the thread, and also when a wake ends in anything but
 * running or gone.
 */
const away = problem(409, 'session_computer_unavailable')
const longestPrompt = 256_000
/**
 * say copies only these keys of a request into the model, so no other key gets there.
 */
const modelNames = ['model', 'model_provider', 'model_provider_id'] as const

/**
 * Silence and a status of 500 or more become the same 503, with nothing of the Engine's own words.
 * Below that the status stays, and of the error only three fields. A 404 with the code 'gone' and
 * no message gives 404 with 'gone' as both code and message.
 */
const refused = (answer: Told | null): Answer => {
  if (!answer || answer.status >= 500) return problem(503, 'session_computer_silent')
  const { code = 'refused', message, answered_by } = answer.body?.error ?? {}
  return { status: answer.status, body: { error: { code, message: message ?? code, answered_by } } }
}

export function createOperations({ store, conversations, computers, talk, files, organizations }: OperationsNeeds) {
  // More is spread last and so lands beside the three ids. The thread's id is null while talk has
  // no line for the conversation.
  const answerFor = ({ id, computer }: Conversation, more: object = {}) =>
    ok({ threadId: id, computerId: computer, runtimeThreadId: talk.lineOf(id)?.thread ?? null, ...more })

  /** Whoever has begun what runs may steer and stop it, and so may the owner. */
  function controls({ conversation, by, role }: Pick<Asked, 'conversation' | 'by' | 'role'>) {
    const turn = talk.lineOf(conversation.id)?.turn ?? ''
    // Where no message belongs to the turn, author is undefined and equals no id, so only the
    // owner passes.
    const author = store.get<{ person: string }>('select person from messages where turn = ?', turn)?.person
    return role === 'owner' || author === by.id
  }
  // Having begun the turn doesn't help here, unlike in controls: a decision hangs on the role
  // alone.
  const decides = ({ role }: Asked) => role === 'owner' || role === 'can_approve'

  async function passOn(asked: Asked, path: string, body: object, result: (answer: Told) => object) {
    const { conversation, by, machine } = asked
    // The author comes after the spread, so it holds even if the body has an author of its own.
    const answer = await ask(machine, 'POST', path, { ...body, author: conversations.speaker(conversation.id, by) })
    return isDone(answer) ? answerFor(conversation, { result: result(answer) }) : refused(answer)
  }

  /** The conversation as lists there show it. */
  async function summaryOf({ machine, thread }: Way): Promise<object | null> {
    const answer = await ask(machine, 'GET', `/v1/threads/summary?limit=1&thread_ids=${thread}`)
    // The list may come bare or under threads. A failed call counts as an empty list, so it ends
    // as null and not as an error.
    const list = isDone(answer) ? (answer.body.threads ?? answer.body) : []
    // The id is compared once more, so that another thread in the answer is never shown as this
    // one.
    const found = list.find(({ id }: { id: string }) => id === thread)
    return found ? withoutBrief(found) : null
  }

  // Chosen by the request's resource. Null stands for a failed call as well as for something that
  // isn't this thread's, and inspect makes a 404 of both.
  const inspections: Record<string, (asked: Asked) => Promise<object | null>> = {
    async providers({ machine }) {
      const answer = await ask(machine, 'GET', '/v1/providers')
      return isDone(answer) ? answer.body : null
    },
    async composer({ machine }) {
      const answer = await ask(machine, 'GET', '/v1/skills')
      // A failed call gives no skills but still a result, so this one doesn't end in a 404.
      const skills = isDone(answer) ? answer.body.skills.map(({ name }: { name: string }) => name) : []
      return { skills, plugins: [], connectors: [] }
    },
    async files({ machine, thread, request }) {
      // URLSearchParams escapes the path, so an & or # in a file's name doesn't end the parameter.
      const query = new URLSearchParams({ thread_id: thread, path: String(request.path ?? '') })
      const answer = await ask(machine, 'GET', `/v1/workspace/files?${query}`)
      return isDone(answer) ? answer.body : null
    },
    async file({ machine, thread, request }) {
      const query = new URLSearchParams({ thread_id: thread, path: String(request.path ?? '') })
      const answer = await ask(machine, 'GET', `/v1/workspace/files/read?${query}`)
      return isDone(answer) ? answer.body : null
    },
    /** On the same computer others may have theirs. */
    async approvals({ machine, thread, request }) {
      const answer = await ask(machine, 'GET', '/v1/approvals?limit=500')
      if (!isDone(answer)) return null
      const own = (answer.body as ListedApproval[]).filter(({ thread_id }) => thread_id === thread)
      // Whoever reads "user" there would take it for themselves.
      const nameless = own.map((one) => ({ ...one, decided_by: one.decided_by === 'user' ? null : one.decided_by }))
      // Cut after the filter, so that approvals of other threads don't use up the request's limit:
      // of 60 that belong here, the first 40 are shown unless it names another number.
      return nameless.slice(0, Number(request.limit ?? 40))
    },
    async 'member-result'({ machine, thread, request }) {
      const answer = await ask(machine, 'GET', `/v1/agent-runs/${encodeURIComponent(String(request.runId))}`)
      // A run of another session gives the same null as a failed call, so whoever asks can't tell
      // the two apart.
      if (!isDone(answer) || answer.body.owner_session_id !== thread) return null
      const { spec, result_summary: result = '', error = '' } = answer.body
      const member = { id: spec.worker_id, runId: spec.run_id, resultTruncated: false }
      // The defaults above cover fields that are absent, these cover fields that are null.
      return { thread_id: thread, member: { ...member, result: result ?? '', error: error ?? '' } }
    },
  }

  // A viewer gets no further than read and inspect, because operate turns them away from the rest.
  // What an entry demands beyond that, it checks itself.
  const operations: Record<string, (asked: Asked) => Promise<Answer>> = {
    read: async ({ conversation, ...way }) =>
      answerFor(conversation, { result: { thread: (await summaryOf(way)) ?? {} } }),
    async inspect(asked) {
      const inspect = inspections[String(asked.request.resource)]
      const result = (await inspect?.(asked)) ?? null
      return result ? answerFor(asked.conversation, { result }) : problem(404, 'not_found')
    },
    async stop(asked) {
      const { conversation, request, thread, by } = asked
      if (!controls(asked)) return notAllowed
      // An agent's run goes before a turn when the request names both.
      const [kind, target] = request.agentRunId ? ['agent', request.agentRunId] : ['turn', request.turnId]
      // Encoded, so that an id stays one segment of the path: 'a/b' becomes a%2Fb.
      const id = encodeURIComponent(String(target))
      const path = kind === 'agent' ? `/v1/agent-runs/${id}/cancel` : `/v1/threads/${thread}/turns/${id}/interrupt`
      const answer = await ask(asked.machine, 'POST', path, {})
      // Caught before refused, which would pass on the Engine's own code in place of this fixed
      // one.
      if (answer?.status === 409) return problem(409, 'stop_target_not_running')
      if (!isDone(answer)) return refused(answer)
      const event = { type: 'stop.requested', kind, targetId: target, state: 'requested' }
      // Told only once the Engine has accepted the stop. It records the request, not that the
      // target has ended.
      conversations.tell(conversation.id, {
        source: 'platform',
        event: { ...event, timestamp: conversations.now() },
        actor: by,
      })
      return answerFor(conversation, { result: { stop: { state: 'requested' } } })
    },
    async approve(asked) {
      if (!decides(asked)) return notAllowed
      const { id, decision } = asked.request
      const path = `/v1/approvals/${encodeURIComponent(String(id))}`
      return passOn(asked, path, { decision, client: 'web' }, () => ({ answer: { state: 'confirmed' } }))
    },
    async answer(asked) {
      const { request, thread } = asked
      if (!decides(asked)) return notAllowed
      const path = `/v1/user-input/${thread}/${encodeURIComponent(String(request.id))}`
      return passOn(asked, path, { answers: request.answers }, () => ({ answer: { state: 'confirmed' } }))
    },
    /** It goes into the computer's memory, and is written down nowhere. */
    async key({ conversation, request, role, machine }) {
      if (role !== 'owner') return notAllowed
      const path = `/v1/providers/${encodeURIComponent(String(request.provider))}/key`
      const answer = await ask(machine, 'PUT', path, { key: request.key, scope: 'session' })
      // These two codes become a 422 without the Engine's message; other failures go through
      // refused and keep theirs.
      if (['key_rejected', 'key_forbidden'].includes(answer?.body?.error?.code))
        return problem(422, 'session_computer_request_invalid')
      return isDone(answer) ? answerFor(conversation, { result: answer.body }) : refused(answer)
    },
    // Nothing is asked of the computer: each role gets a refusal, and only the reason differs.
    publish: async ({ role }) =>
      problem(role === 'owner' ? 409 : 403, role === 'owner' ? 'publish_unavailable' : 'publish_owner_only'),
  }

  /** A message is written down before anybody waits for anything. */
  function say({
    conversation,
    request,
    by,
  }: Pick<Asked, 'conversation' | 'request' | 'by'>): Answer | Promise<Answer> {
    const prompt = text(request.prompt, longestPrompt)
    const key = text(request.operation_key, 256)
    if (prompt === undefined || key === undefined) return problem(422, 'invalid_prompt')
    // Names without usable text drop out, so the length tells whether a model was chosen at all. A
    // request with only model 'm' gives one pair, and below that the object with model 'm'.
    const given = modelNames.flatMap((name) => (text(request[name]) ? [[name, text(request[name])!] as const] : []))
    // Once others are there, nobody chooses for them.
    const isFree = conversation.revision === 0
    const model = isFree && given.length > 0 ? Object.fromEntries(given) : undefined
    const effort = isFree ? text(request.reasoning_effort, 64) : undefined
    const others = conversations.members(conversation.id).filter(({ person }) => person !== by.id)
    const isAside = isForPeople(
      prompt,
      others.map(({ person }) => conversations.nameOf(person) ?? ''),
    )
    // Only a new message for the agent is held against the limits and counted. The same key sent
    // again, say after a lost answer, costs nothing, and neither does an aside.
    const isRequest = !isAside && !talk.knows(`${by.id}:${key}`)
    // The computer's limits go by its owner, whoever writes; the writer stands in where the
    // computer can't be loaded.
    const owner = { id: computers.load(conversation.computer)?.owner ?? by.id }
    const refusal = isRequest ? (organizations.refuseComputer(owner) ?? organizations.refuseRequest(by)) : null
    if (refusal) return refusal
    const brought = files.bring(request.fileRefs, by, conversation)
    if (!brought) return problem(422, 'invalid_files')
    // Counted only after the limits and the files have passed, so a message turned away above uses
    // up nothing.
    if (isRequest) organizations.countRequest(by)
    // Each file follows the prompt after an empty line, so the agent reads in the message itself
    // what was brought along.
    const words = [prompt, ...brought.files].join('\n\n')
    const said = { prompt: words, ...brought, ...(isAside ? { isAside } : { model, effort }) }
    // The person's id is part of the key, so two people with the same operation_key don't meet. It
    // must be the very key that talk.knows was asked about.
    const { id } = talk.say(conversation.id, by, said, `${by.id}:${key}`)
    return talk.hand(conversation.id, id).then((handed) => {
      if (handed.kind === 'refused') return refused(handed.answer)
      const state = handed.kind === 'taken' ? { state: 'started', engineTurnId: handed.turn } : { state: 'queued' }
      return answerFor(conversation, { queued: { entryId: id, ...state } })
    })
  }

  /** With the same key the same words, whatever has ended meanwhile. */
  async function steer({ conversation, request, by, role }: Omit<Asked, 'machine' | 'thread'>, key: string) {
    const prompt = text(request.prompt, longestPrompt)
    const own = `${by.id}:${key}`
    // The key carries the person's id, so nobody gets past controls with a key that somebody else
    // has used.
    if (!talk.knows(own) && !controls({ conversation, by, role })) return notAllowed
    if (prompt === undefined) return problem(422, 'invalid_prompt')
    const told = await talk.guide(conversation.id, String(request.turnId), by, prompt, own)
    // Where guide gives no answer at all, this isn't a refusal: the result then has no turn.
    return told && !isDone(told) ? refused(told) : answerFor(conversation, { result: { turn: told?.body.turn } })
  }

  function changeQueue({ conversation, request, by, role }: Omit<Asked, 'machine' | 'thread'>) {
    // Only entries still waiting are found. One that is being handed over or has been taken can no
    // longer be changed and gives the 404.
    const entry = talk.waiting(conversation.id).find(({ id }) => id === request.entryId)
    if (!entry) return problem(404, 'queue_entry_gone')
    if (role !== 'owner' && entry.person !== by.id) return notAllowed
    const done = (state: string) =>
      answerFor(conversation, { result: { queue: { entry: { entryId: entry.id, state } } } })
    if (request.action !== 'steer') {
      talk.drop(entry, by, 'dropped')
      return done('dropped')
    }
    // Steering touches the running turn as well, so it needs a second right: people may drop their
    // own entry and still not be allowed to steer with it.
    if (!controls({ conversation, by, role })) return notAllowed
    return talk.steer(entry).then((turn) => (turn ? done('steered') : problem(409, 'turn_not_running')))
  }

  async function wake(conversation: Conversation): Promise<Answer> {
    const state = await computers.start(conversation.computer)
    if (state === 'gone') return problem(404, 'computer_not_found')
    return state === 'running' ? answerFor(conversation) : away
  }

  return {
    /** Without an operation it only wakes the computer. */
    operate(
      conversation: Conversation,
      operation: unknown,
      by: Person,
      role: Role,
      key: string = randomUUID(),
    ): Answer | Promise<Answer> {
      const { kind, request: given } = (operation ?? {}) as { kind?: unknown; request?: Request }
      const request = given ?? {}
      // Stands before the wake, so a viewer can't start a computer by asking without an operation.
      if (role === 'viewer' && kind !== 'read' && kind !== 'inspect') return notAllowed
      // Only undefined wakes. A null operation has no kind and ends further down as invalid.
      if (operation === undefined) return wake(conversation)
      if (kind === 'queue') return changeQueue({ conversation, request, by, role })
      if (kind === 'steer') return steer({ conversation, request, by, role }, key)
      const machine = computers.machine(conversation.computer)
      if (kind === 'turn') return machine ? say({ conversation, request, by }) : away
      // Only the table's own names count, so a kind such as 'toString' finds no inherited function
      // and gets the 422.
      const operate = Object.hasOwn(operations, String(kind)) ? operations[String(kind)] : undefined
      if (!operate) return problem(422, 'invalid_operation')
      if (!machine) return kind === 'read' ? problem(409, 'session_computer_session_unavailable') : away
      return talk.settled(conversation.id).then(() => {
        // Looked up after the wait, since the way may have changed until then.
        const way = talk.wayTo(conversation.id)
        return way ? operate({ conversation, request, by, role, ...way }) : away
      })
    },
    /**
     * All that its agent has done there; nothing while the computer is off or still, and the record has to do. `briefly`: for
     * whoever has that record, only how far it must go.
     */
    async read(conversation: Conversation, briefly = false): Promise<Answer> {
      const way = computers.isAsleep(conversation.computer) ? null : talk.wayTo(conversation.id)
      if (way && briefly) {
        const thread = await summaryOf(way)
        const { heard = 0, shift = 0 } = talk.lineOf(conversation.id) ?? {}
        // The full answer below adds the same shift, so the two numbers can be compared: 120 heard
        // with a shift of 30 gives 150.
        return answerFor(conversation, { result: thread && { thread, latest_seq: heard + shift } })
      }
      const answer = way && (await ask(way.machine, 'GET', `/v1/threads/${way.thread}`))
      const snapshot = answer && isDone(answer) ? answer.body : null
      const { shift = 0 } = talk.lineOf(conversation.id) ?? {}
      const thread = snapshot && withoutBrief(snapshot.thread)
      // Thread and latest_seq come after the spread to replace the snapshot's own.
      const result = snapshot && { ...snapshot, thread, latest_seq: snapshot.latest_seq + shift }
      return answerFor(conversation, { result })
    },
  }
}
