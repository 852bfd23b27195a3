/** What the Engine of a cloud computer is told of a conversation: that there is one, what it may do, and what its project says. */
import { type People, type Rights, rightsOf } from '#platform/account/people.ts'
import type { Conversations } from '#platform/conversations/conversations.ts'
import type { Briefs } from '#platform/projects/brief.ts'
import type { Store } from '#platform/store/store.ts'
import { ask } from './ask.ts'
import type { Computers } from './computers.ts'
import type { Machine } from './machine.ts'

export interface Way {
  machine: Machine
  /** The conversation there. */
  thread: string
}

export interface GuidanceNeeds {
  store: Store
  people: People
  conversations: Conversations
  computers: Computers
  briefs: Briefs
  /** Null while its computer is away. */
  wayTo(id: string): Way | null
}

export function createGuidance({ store, people, conversations, computers, briefs, wayTo }: GuidanceNeeds) {
  /** The rights that each agent knows of. */
  const bound = new Map<string, Rights>()

  /** The owner's choice holds, whoever speaks. */
  function rightsIn(id: string): Rights {
    const owner = conversations.members(id).find(({ role }) => role === 'owner')?.person
    return rightsOf(owner === undefined ? null : people.find(owner))
  }

  /** Makes the conversation there, once. */
  async function open(id: string, machine: Machine) {
    const { json, thread: known } = store.get<{ json: string; thread: string | null }>(
      'select json, thread from conversations where id = ?',
      id,
    )!
    if (known) return
    const { settings = {} } = JSON.parse(json)
    const rights = rightsIn(id)
    const body = { ...settings, permission_posture: rights, operation_key: id, workspace: machine.project }
    const thread = (await ask(machine, 'POST', '/v1/threads', body))?.body?.thread?.id
    if (typeof thread !== 'string') throw new Error('The conversation could not begin on its computer.')
    // Nothing lies there but what the person wants worked on.
    await ask(machine, 'POST', `/v1/workspace/trust?thread_id=${thread}`, { trusted: true })
    store.run('update conversations set thread = ? where id = ?', thread, id)
    bound.set(id, rights)
  }

  /** Says who answers, what the agent may do, and what its project tells it. Undefined when it knows. */
  async function setUp(id: string, { machine, thread }: Way, model?: Record<string, string>) {
    const rights = rightsIn(id)
    const { computer = '' } = conversations.load(id) ?? {}
    // It may have ended meanwhile.
    const shared = wayTo(id) ? briefs.files(id).map((file) => computers.bring(computer, file)) : []
    const brief = briefs.for(id, shared)
    const isTold = briefs.isTold(id, brief)
    if (!model && bound.get(id) === rights && isTold) return undefined
    const told = { ...model, permission_posture: rights, ...(!isTold && { system_prompt: brief }) }
    if (!isTold && shared.length > 0) {
      await ask(machine, 'POST', `/v1/threads/${thread}/named-files`, { paths: shared })
    }
    const answer = await ask(machine, 'PATCH', `/v1/threads/${thread}`, told)
    if (answer && answer.status < 300) {
      bound.set(id, rights)
      if (!isTold) briefs.told(id, brief)
    }
    return answer
  }

  return {
    open,
    setUp,
    /** Its computer was started anew, and may know other rights. */
    forget: (id: string) => void bound.delete(id),
  }
}
