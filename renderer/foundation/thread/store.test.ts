/*
 * Runs the thread's reducer and store through agents, members, queued messages, stop requests and
 * pull requests. The first test dispatches to a real store and listens; the others drive a story
 * and look at the state it has reached. Several repeat an event or let it come early, since a
 * second telling must neither add an entry nor lose what is known.
 */
import { expect, test } from 'vitest'
import { createThreadStore } from './store.ts'
import { ann, ben, createStory } from './testing/story.ts'

test('A store tells of changes, and only of changes', () => {
  const store = createThreadStore({ threadId: 'thr_1' })
  const heard: string[] = []
  const off = store.subscribe((state, previous) => {
    heard.push(`${previous.connection.state} ${state.connection.state} ${store.getState() === state}`)
  })
  // A new thread is already loading without a reason, so this is no news.
  store.dispatch({ type: 'connection', state: 'loading' })
  store.dispatch({ type: 'connection', state: 'live' })
  // An omitted reason counts as null, so this equals the change before it.
  store.dispatch({ type: 'connection', state: 'live', reason: null })
  store.dispatch({ type: 'search_consent', supported: false })
  // Another empty array is a new object; only the comparison by content keeps the store silent.
  store.dispatch({ type: 'auto_review.blocks', blocks: [] })
  off()
  store.dispatch({ type: 'connection', state: 'offline' })
  // The closing 'true' shows that `getState` already answers the new state while a listener runs.
  expect(heard).toEqual(['loading live true'])
})

test('An agent that this page starts takes the name that the Engine gives it, in the same place', () => {
  const story = createStory()
  const starting = { type: 'agent.starting', operationKey: 'k1', name: 'scout' } as const
  story.act(starting)
  const once = story.state
  // A repeated start with the same operation key must not add a second agent.
  expect(story.act(starting)).toBe(once)
  story.item('r1', { kind: 'agent_message' })
  story.act({ type: 'agent.started', operationKey: 'k1', agentId: 'w1' })
  // The agent was entered before 'r1' and stays there after its key changes from 'start:k1' to
  // 'w1'.
  expect(story.ids).toBe('dispatch:w1 r1')
  expect([...story.state.agents]).toMatchObject([['w1', { key: 'w1', agentId: 'w1', name: 'scout' }]])
})

test('The Engine may tell of a started agent before it answers, by its name or by another', () => {
  const story = createStory()
  for (const key of ['k1', 'k2', 'k3']) story.act({ type: 'agent.starting', operationKey: key, name: key })
  story.tell('agent.spawned', { agent_id: 'w1', agent_name: 'k1' })
  story.tell('agent.spawned', { agent_id: 'w2', agent_name: 'other' })
  // Both ids are known by now. `agentStarted` must leave one agent for each, whether or not its
  // placeholder is still there.
  for (const n of [1, 2]) story.act({ type: 'agent.started', operationKey: `k${n}`, agentId: `w${n}` })
  story.act({ type: 'agent.start_failed', operationKey: 'k3' })
  // The failed start of 'k3' takes its placeholder away, so no key with 'start:' remains.
  expect([...story.state.agents.keys()]).toEqual(['w1', 'w2'])
  expect(story.ids).toBe('dispatch:w1 dispatch:w2')
  expect(story.state.activity.map(({ agentKey }) => agentKey)).toEqual(['w1', 'w2'])
})

test('People of a shared conversation come, change and go, and take their queued messages along', () => {
  const story = createStory({ conversationId: 'c1', me: 'ann' })
  story.share('member.joined', { member: { ...ann, role: 'owner' } })
  story.share('member.joined', { member: { ...ben, role: 'viewer' }, invited_by: ann })
  story.share('member.role_changed', { member_id: 'ben', role: 'member' })
  // 'm2' is added twice, yet the queue must hold it once and in its place.
  for (const [id, author] of [
    ['m1', ben],
    ['m2', ann],
    ['m2', ben],
    ['m3', ann],
  ] as const) {
    story.share('queue.added', { message: { id, text: id, author } })
  }
  expect(story.state.queue.map(({ id }) => id)).toEqual(['m1', 'm2', 'm3'])
  story.share('member.removed', { member_id: 'ben' })
  story.share('member.removed', { member_id: 'ben' })
  story.share('queue.started', { message_id: 'm2' })
  story.share('queue.dropped', { message_id: 'm3' })
  story.share('queue.dropped', { message_id: 'm3' })

  const notices = story.state.entries.all.map((entry) => entry.kind === 'notice' && [entry.key, entry.subject])
  // Repeats leave no second notice: 'ben' is removed twice and 'm3' dropped twice, with one line
  // each. Ben's queued messages go without a notice of their own.
  expect(notices).toEqual([
    ['people.joined', 'ann'],
    ['people.joined_invited', 'ben'],
    ['people.role_changed', 'ben'],
    ['people.removed', 'ben'],
    ['queue.dropped', null],
  ])
  // Twelve events were shared up to here, and the cursor stands at 12: those that changed nothing
  // move it too.
  expect(story.state).toMatchObject({ queue: [], membershipRevision: 1, envelopeCursor: 12 })
  expect([...story.state.people.keys()]).toEqual(['ann'])
  // The actor is the member who goes, which makes it 'people.left' instead of 'people.removed'.
  story.share('member.removed', { member_id: 'ann' }, { id: 'ann', name: 'Ann' })
  expect(story.state.entries.all.at(-1)).toMatchObject({ key: 'people.left', subject: 'ann' })
  // 'cleo' never joined here, so the name can only come from the event.
  story.share('member.removed', { member_id: 'cleo', name: 'Cleo' })
  expect(story.state.entries.all.at(-1)).toMatchObject({ key: 'people.removed', vars: { name: 'Cleo' } })
})

test('Others can ask a turn or an agent to stop', () => {
  const story = createStory({ conversationId: 'c1' })
  story.start()
  story.tell('agent.spawned', { agent_id: 'w1', run_id: 'run_1' })
  // This turn isn't the active one, so the request must not mark the running turn as stopping.
  story.share('stop.requested', { kind: 'turn', target_id: 'turn_0' })
  expect(story.state.stoppingTurnId).toBeNull()
  story.share('stop.requested', { kind: 'turn', target_id: 'turn_1' })
  // The request names the run, not the agent; 'run_1' has to be traced to 'w1'.
  story.share('stop.requested', { kind: 'agent', target_id: 'run_1' }, ben)
  expect(story.state.stoppingTurnId).toBe('turn_1')
  expect(story.state.agents.get('w1')).toMatchObject({ stopping: true, stoppingBy: ben })
  story.tell('agent.completed', { agent_id: 'w1', worker_status: 'cancelled' })
  // The completion event doesn't say who stopped the agent. The name is carried over from
  // `stoppingBy`.
  expect(story.state.agents.get('w1')).toMatchObject({ stopping: false, completed: { stoppedBy: ben } })
})

test('A pull request goes to the agent that made it, else to the thread', () => {
  const story = createStory({ conversationId: 'c1' })
  const url = 'https://github.com/ridavuz/app/pull/7'
  const draft = { kind: 'git.draft_pr', title: 'Fix', html_url: url, draft: true }
  story.tell('agent.spawned', { agent_id: 'w1', run_id: 'run_1', dispatch: { branch: 'fix' } })
  story.share('publication.recorded', { ...draft, run_id: 'run_1' })
  // No agent has 'run_2', so this one falls to the thread.
  story.share('publication.recorded', { ...draft, run_id: 'run_2' })
  // Another kind of publication is passed over; otherwise the title 'Never' would replace 'Fix'.
  story.share('publication.recorded', { ...draft, kind: 'other', title: 'Never' })
  // The event has no fields for repository and number; both are read from the path of the URL.
  const pull = { title: 'Fix', repository: 'ridavuz/app', number: 7, url, draft: true, head_sha: null }
  // The branch that the agent was started with stays beside the new pull request.
  expect(story.state.agents.get('w1')?.dispatch).toMatchObject({ branch: 'fix', pr: pull })
  expect(story.state.pullRequest).toEqual(pull)
})
