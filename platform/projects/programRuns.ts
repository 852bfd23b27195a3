/**
 * Does what projects have planned, each time in a conversation of its own on a cloud computer of the project's owner. That is
 * written down before anything else is done, so none is lost and none begins twice when the platform ends meanwhile.
 */
import { type Clock, pause } from '#core/clock.ts'
import type { Computers } from '#platform/computers/computers.ts'
import type { Talk } from '#platform/computers/talk.ts'
import type { Conversation, Conversations } from '#platform/conversations/conversations.ts'
import type { Workplace } from '#platform/conversations/routes.ts'
import type { Environments } from '#platform/environments/environments.ts'
import type { Answer } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import type { Program, Programs } from './programs.ts'
import type { Projects } from './projects.ts'
import { addMessage, agentOfAll } from './rooms.ts'

export interface ProgramRunsNeeds {
  store: Store
  clock: Clock
  projects: Projects
  programs: Programs
  environments: Environments
  conversations: Conversations
  computers: Pick<Computers, 'start' | 'machine'>
  workplace: Workplace
  talk: Pick<Talk, 'onTurnEnded'>
  log(line: string): void
}

interface Run {
  conversation: string
  program: string
  project: string
  /** Its message in the project's room, once it has begun. */
  root: string | null
}

/** Of one that was refused before it had a conversation, too. */
type Told = Omit<Run, 'conversation'> & Partial<Run>

/** No timer goes on while a computer sleeps. */
const longestRestMs = 900_000
/** Until a computer is tried again that had no room. */
const laterMs = 30_000

const troubles = {
  failed: 'Its cloud computer did not start.',
  setup_failed: 'The set-up of its cloud computer failed.',
  gone: 'Its cloud computer was deleted.',
  interrupted: 'It was stopped.',
}

const reasonOf = ({ body }: Answer) => (body as { error: { message: string } }).error.message

/** Answers how to end. */
export function runPrograms(needs: ProgramRunsNeeds): () => void {
  const { store, clock, projects, programs, environments, conversations, computers, workplace, talk, log } = needs
  let isClosed = false

  const load = (id: string) => store.get<Run>('select * from program_runs where conversation = ?', id) ?? null

  /** Tells the project's people. What came of it is its owner's, like all sessions. */
  function say({ conversation, project, root }: Told, body: string): string {
    return addMessage(store, project, agentOfAll, { body, root, conversation, at: projects.now() })
  }

  function end(run: Told, trouble: string | null) {
    const { name } = programs.load(run.program)!
    const told = trouble === null ? 'It is done.' : `It didn’t work: ${trouble}`
    say(run, run.root === null ? `${name}\n${told}` : told)
    programs.change(run.program, { trouble })
    store.run('delete from program_runs where conversation = ?', run.conversation ?? '')
  }

  /** Written down as begun before it is: whatever happens then, the next one is the next on the plan. */
  function begin({ id: program, name: title, project }: Program) {
    programs.change(program, { since: projects.now() })
    const owner = projects.ownerOf(project)
    const { defaultRepo, defaultBranch } = projects.load(project)!
    const own = environments.of(owner).find(({ repositories }) => repositories.some(({ repo }) => repo === defaultRepo))
    const computer = workplace.add(owner, own && { environmentId: own.id, branch: defaultBranch })
    if (typeof computer !== 'string') return end({ program, project, root: null }, reasonOf(computer))
    const conversation = conversations.begin(owner, { title, computer, project })
    store.run(
      'insert into program_runs (conversation, program, project) values (?, ?, ?)',
      ...[conversation, program, project],
    )
    store.afterwards(() => void carry(conversation))
  }

  /** Nothing of it stays but why. */
  const giveUp = (run: Run, conversation: Conversation, trouble: string) =>
    store.write(() => {
      end(run, trouble)
      conversations.remove(conversation.id)
      store.afterwards(() => workplace.remove(conversation))
    })

  /** Under its key it is said once, however often this is tried. */
  function ask({ program, project }: Run, conversation: Conversation) {
    const request = { prompt: programs.load(program)!.prompt, operation_key: conversation.id }
    return workplace.operate(conversation, { kind: 'turn', request }, projects.ownerOf(project), 'owner')
  }

  /** Null once somebody has removed it, or its project. */
  function find(id: string) {
    const run = isClosed ? null : load(id)
    const conversation = run && conversations.load(id)
    return conversation && { run, conversation }
  }

  /** Answers whether to try again later. */
  async function tryToBegin(id: string): Promise<boolean> {
    const { conversation } = find(id) ?? {}
    const state = conversation && (await computers.start(conversation.computer))
    const { run } = find(id) ?? {}
    if (!conversation || !run) return false
    if (state === 'limit') return true
    if (state !== 'running') {
      giveUp(run, conversation, troubles[state!])
      return false
    }
    const answer = await store.write(() => ask(run, conversation))
    if (!find(id)) return false
    if (answer.status === 200) hasBegun(run)
    else if (!computers.machine(conversation.computer)) return true
    else giveUp(run, conversation, reasonOf(answer))
    return false
  }

  async function carry(id: string): Promise<void> {
    try {
      while (await tryToBegin(id)) await pause(clock, laterMs)
    } catch (error) {
      log(`Planned work: ${error instanceof Error ? error.message : error}`)
    }
  }

  function hasBegun(run: Run) {
    const { conversation } = run
    const root = say(run, `${programs.load(run.program)!.name}\nIt has begun, as planned.`)
    store.run('update program_runs set root = ? where conversation = ?', root, conversation)
    settle(conversation)
  }

  /** Its first turn is all that was planned. What people say there later is theirs. */
  function settle(conversation: string) {
    const run = load(conversation)
    if (!run || run.root === null) return
    const ended = store.get<{ status: string; error: string | null }>(
      `select json ->> '$.event.payload.turn.status' as status, json ->> '$.event.payload.turn.error' as error
       from envelopes where conversation = ? and json ->> '$.event.event' = 'turn.completed' order by cursor limit 1`,
      conversation,
    )
    if (!ended) return
    const trouble = ended.error ?? (ended.status === 'completed' ? null : troubles.interrupted)
    store.write(() => end(run, trouble))
  }

  let off = () => {}
  function look() {
    off()
    const now = clock.now()
    try {
      for (const { program, at } of programs.planned()) if (at <= now) store.write(() => begin(program))
      const next = Math.min(...programs.planned().map(({ at }) => at))
      if (next < Number.POSITIVE_INFINITY) off = clock.after(Math.min(next - now, longestRestMs), look)
    } catch (error) {
      log(`Planned work: ${error instanceof Error ? error.message : error}`)
      off = clock.after(longestRestMs, look)
    }
  }

  const ends = [talk.onTurnEnded(settle), programs.onChanged(look)]
  for (const { conversation, root } of store.all<Run>('select * from program_runs')) {
    if (root === null) void carry(conversation)
    else settle(conversation)
  }
  look()
  return () => {
    isClosed = true
    off()
    for (const end of ends) end()
  }
}
