/*
 * Runs a real platform for each test and speaks to it over HTTP, as signed-in people would, with
 * the development commands filling in what no page makes. `start` gives the helpers that the tests
 * build on: `person` signs somebody in and returns the function that sends their requests, and
 * `make` calls a command on the project named `harbour`. `projectOf` has to come before `make`,
 * since it creates that project. Work that goes on after an answer is waited for by asking again
 * until the result shows.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { startPlatform } from '#platform/platform.ts'
import { signInAs } from '#platform/testing/person.ts'
import { testCloud } from '#tests/helpers/cloud.ts'

/**
 * Takes a platform that is still starting, so that a test can pass one with a cloud or a clock of
 * its own. It is stopped when the test finishes, whatever the outcome.
 */
async function start(started = startPlatform()) {
  const platform = await started
  onTestFinished(() => platform.stop())
  /** Makes what no page makes. */
  const make = async (kind: string, body: object) => {
    const headers = { 'content-type': 'application/json' }
    const answer = await fetch(`${platform.url}/api/dev/${kind}`, {
      ...{ method: 'POST', headers, body: JSON.stringify({ project: 'harbour', ...body }) },
    })
    // A refusal carries no `id`, so a refused command gives undefined, which the tests check for.
    return ((await answer.json()) as { id: string }).id
  }
  const person = async (name: string) => {
    const { accessToken } = await signInAs(name, platform.url)
    return async (method: string, path: string, body?: object) => {
      const headers = { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json' }
      const answer = await fetch(platform.url + path, { method, headers, ...(body && { body: JSON.stringify(body) }) })
      // biome-ignore lint/suspicious/noExplicitAny: each test knows what it asked for
      return { status: answer.status, ...((await answer.json()) as any) }
    }
  }
  return { person, make, platform }
}

type Person = Awaited<ReturnType<Awaited<ReturnType<typeof start>>['person']>>

async function projectOf(owner: Person, ...others: [Person, string][]) {
  const { project } = await owner('POST', '/api/projects', { name: 'Harbour' })
  const path = `/api/projects/${project.id}`
  for (const [guest, email] of others) {
    const { invitation } = await owner('POST', `${path}/people/invitations`, { email: `${email}@ridavuz.test` })
    // Until the invitation is accepted, the project doesn't exist for the guest.
    expect(await guest('GET', path)).toMatchObject({ status: 404 })
    await guest('POST', `/api/project-invitations/${invitation.id}/accept`)
  }
  return { path, project }
}

test('instructions, notes and what other conversations found reach the next turn, and no one outside', async () => {
  const { person, make } = await start((await testCloud()).start())
  const [ada, ben] = [await person('Ada'), await person('Ben')]
  const { path, project } = await projectOf(ada)
  const begin = async (title: string) => {
    const { id, computerId } = await ada('POST', '/v1/threads', { title, projectId: project.id })
    await ada('POST', `/api/computers/${computerId}/start`, {})
    return id as string
  }
  // The agent's finished messages. While there is no result yet, the list is empty.
  const answers = async (id: string) => {
    const { result } = await ada('GET', `/v1/threads/${id}/computer`)
    return (result?.items ?? []).flatMap((item: { kind: string; status: string; detail: string }) =>
      item.kind === 'agent_message' && item.status === 'completed' ? [item.detail] : [],
    )
  }
  // The request is answered before the agent has replied, so the number of answers is taken first
  // and awaited to grow. A fresh key makes each call a turn of its own.
  const say = async (id: string, prompt: string) => {
    const before = (await answers(id)).length
    const operation = { kind: 'turn', request: { prompt, operation_key: crypto.randomUUID() } }
    expect(await ada('POST', `/v1/threads/${id}/computer`, { operation })).toMatchObject({ status: 200 })
    await vi.waitFor(async () => expect((await answers(id)).length).toBeGreaterThan(before))
    return (await answers(id)).at(-1) as string
  }
  expect(await ben('POST', '/v1/threads', { projectId: project.id })).toMatchObject({ status: 404 })

  const first = await begin('Depth')
  expect(await say(first, 'say It is nine metres deep.')).toBe('It is nine metres deep.')
  await vi.waitFor(async () =>
    expect((await ada('GET', path)).runSummaries).toMatchObject([
      { title: 'Depth', summary: 'It is nine metres deep.' },
    ]),
  )
  const second = await begin('Width')
  // The prompt `told` brings back what the agent was given for the turn, which is how this test
  // gets to see it.
  const told = await say(second, 'told')
  expect(told).toContain('It is nine metres deep.')
  expect(told).not.toContain('instructions')

  const save = (instructions: string, expectedUpdatedAt: string) =>
    ada('PATCH', path, { instructions, expectedUpdatedAt })
  expect(await save('Measure twice.', project.updatedAt)).toMatchObject({ status: 200 })
  // Both saves send the same `updatedAt`. The first one moves it on, so the second is stale and
  // must not overwrite.
  expect(await save('Measure once.', project.updatedAt)).toMatchObject({ status: 409 })
  await ada('POST', `${path}/memory/notes`, { content: 'Ships come at noon.' })
  await make('project-files', { name: 'tides.csv', text: 'noon,high' })
  const all = await say(second, 'told')
  expect(all).toMatch(/Measure twice\..*Ships come at noon\./s)
  // The file reaches the agent as a path on a line of its own, and that path can be read from
  // here.
  const [tides] = /^\/.*tides\.csv$/m.exec(all)!
  expect(readFileSync(tides, 'utf8')).toBe('noon,high')
  // A change made to the copy doesn't last: the next turn puts the project's content back.
  writeFileSync(tides, 'noon')
  await say(second, 'told')
  expect(readFileSync(tides, 'utf8')).toBe('noon,high')
  const { result } = await ada('GET', `/v1/threads/${second}/computer`)
  // What the agent is given must not show in the conversation as people read it.
  expect(JSON.stringify(result.thread)).not.toContain('Measure')
  await ada('DELETE', path)
  // The conversation outlives its project, but is given nothing of it any more.
  expect(await say(second, 'told')).toBe('Nothing.')
})

test('people of a room: two hearts count, one reply is told once, and who is sent away reads nothing more', async () => {
  const { person, make } = await start()
  const [ada, ben, eva] = [await person('Ada'), await person('Ben'), await person('Eva')]
  const { path } = await projectOf(ada, [ben, 'ben'], [eva, 'eva'])
  const say = (by: string, text: string, thread?: string) => make('messages', { by, text, thread })
  // Nobody called Zoe has signed in, so the command finds no person with a role.
  expect(await say('Zoe', 'Hello')).toBeUndefined()
  const root = await say('Ada', 'How deep?')
  const thread = `${path}/room/threads/${root}`

  const love = (who: Person, present: boolean) =>
    who('POST', `${path}/room/messages/${root}/reactions`, { emoji: '❤️', present })
  // Eva's heart is sent twice at once and counts once. Ada then takes back one she never gave,
  // which leaves Ben's and Eva's: 2.
  await Promise.all([love(ben, true), love(eva, true), love(eva, true)])
  expect((await love(ada, false)).message.reactions).toMatchObject([{ count: 2 }])

  const watch = (actorId: string | null, expectedRevision: number) =>
    ada('PUT', `${thread}/reply-watch`, { actorId, expectedRevision })
  expect(await watch('ben', 0)).toMatchObject({ watch: { actorId: 'ben', revision: 1, matchedId: null } })
  expect(await watch('eva', 0)).toMatchObject({ status: 409 })
  await say('Eva', 'Eight', root)
  const reply = await say('Ben', 'Nine', root)
  await say('Ben', 'Or ten', root)
  // Eva's reply doesn't match. Ben's first does and raises the revision from 1 to 2; his second
  // leaves both the match and the revision alone.
  expect((await ada('GET', `${thread}/reply-watch`)).watch).toEqual({ actorId: 'ben', revision: 2, matchedId: reply })
  const { notifications } = (await ada('GET', '/api/customer-operations')).customerOperations
  expect(notifications.map(({ metadata }: { metadata: { messageId: string } }) => metadata.messageId)).toEqual([reply])
  // Watching again makes revision 3, so that Ben's removal below has a watch to clear, which makes
  // 4.
  await watch('ben', 2)

  expect(await ben('DELETE', `${path}/people/members/eva`)).toMatchObject({ status: 403 })
  expect(await ada('DELETE', `${path}/people/members/ben`)).toEqual({ status: 200 })
  for (const gone of [await love(ben, false), await ben('GET', thread), await ben('GET', path)])
    expect(gone.status).toBe(404)
  // What Ben wrote stays his to export, though he no longer reads the project.
  const left = (await ben('GET', '/api/data/export')).export
  expect(left).toMatchObject({ projects: [], notes: [], discussions: [{ body: 'Nine' }, { body: 'Or ten' }] })
  const { replies } = await ada('GET', thread)
  expect(replies.map(({ author }: { author: { name: string } }) => author.name)).toEqual(['Eva', 'Ben', 'Ben'])
  const { people } = await ada('GET', `${path}/people`)
  expect(people.map(({ userId }: { userId: string }) => userId)).toEqual(['ada', 'eva'])
  expect((await ada('GET', `${thread}/reply-watch`)).watch).toEqual({ actorId: null, revision: 4, matchedId: null })
})

test('a chat opens the work that its owner has chosen, and learns of a choice made elsewhere', async () => {
  const { person, make } = await start()
  const ada = await person('Ada')
  const { path, project } = await projectOf(ada)
  const { id: threadId } = await ada('POST', '/v1/threads', { title: 'Depth', projectId: project.id })
  // Naming a session makes the agent the speaker and ties the message to the conversation, which
  // is what gives `workOf` its root.
  const rootId = await make('messages', { text: 'I measure.', session: threadId })
  const [message] = (await ada('GET', `${path}/room`)).messages
  expect(message).toMatchObject({ id: rootId, author: { kind: 'agent', ref: 'vuzez' } })
  const linkId = await make('chats', { channel: 'slack', name: 'ada' })
  const work = `/api/integrations/channels/slack/connect/${linkId}/work`
  const { threads } = (await ada('GET', `${path}/room/sessions`)).sessions
  const { run } = await ada('GET', `/api/runs/${threads[rootId]}`)
  const target = { projectId: project.id, rootId, runId: run.id, threadId, agentId: run.agentId }
  const choose = (previousSelectionId: string | null, configurationRevision: number, wanted: object | null) =>
    ada('PUT', work, { configurationRevision, previousSelectionId, target: wanted })
  const chosen = await choose(null, 1, target)
  expect(chosen).toMatchObject({ configurationRevision: 2, work: target, command: `open-work ${chosen.selectionId}` })
  // The same request again: the link is at revision 2 by now, so 1 is stale.
  expect(await choose(null, 1, target)).toMatchObject({ status: 409 })
  expect(await choose(chosen.selectionId, 2, null)).toMatchObject({ work: null, command: null, selectionId: null })
})

test('planned work begins once when it is due, also when the platform ends meanwhile, and says why it did not work', async () => {
  const cloud = await testCloud()
  const week = 7 * 86_400_000
  let passed = 0
  // Just the reading of the time is shifted; timers still run in real time. Access lasts ten weeks
  // so that it outlives the jump of three.
  const options = { clock: { ...systemClock, now: () => Date.now() + passed }, accessMs: 10 * week }
  const { person, make, platform } = await start(cloud.start(options))
  const ada = await person('Ada')
  const { path } = await projectOf(ada)
  const plan = (name: string, more: object) => make('programs', { name, ...more })
  // Without days or hour it is due each day at 7, so three weeks hold 21 such times, for which a
  // single run is expected.
  await plan('Depth', { prompt: 'say Nine metres.' })
  const flood = await plan('Flood', { prompt: 'hang', days: '1', hour: '6' })
  await plan('Later', { prompt: 'say Never.', status: 'paused' })
  expect(await plan('Wrong', { prompt: 'x', days: '7' })).toBeUndefined()

  const said = async (who = ada) => {
    const { messages } = await who('GET', `${path}/room`)
    const threads = messages.map(({ id }: { id: string }) => who('GET', `${path}/room/threads/${id}`))
    const told = (await Promise.all(threads)).map(({ root, replies }) => [root, ...replies])
    // Sorted so that Depth comes before Flood whatever order the room gives, which is why index 1
    // is Flood below.
    return told.map((all) => all.map(({ body }: { body: string }) => body)).sort()
  }
  const begun = (name: string) => `${name}\nIt has begun, as planned.`
  const sessions = async () => (await ada('GET', path)).threads.map(({ title }: { title: string }) => title).sort()
  expect([await said(), await sessions()]).toEqual([[], []])
  passed = 3 * week
  // Whoever plans something has the platform look.
  await plan('Later', { status: 'paused' })
  // The turn of `hang` doesn't finish, so Flood has begun and not ended when the platform stops.
  await vi.waitFor(
    async () => expect(await said()).toEqual([[begun('Depth'), 'It is done.'], [begun('Flood')]]),
    20_000,
  )
  expect((await ada('GET', path)).runSummaries).toMatchObject([{ title: 'Depth', summary: 'Nine metres.' }])

  await platform.stop()
  const again = await start(cloud.start(options))
  const back = await again.person('Ada')
  // After the restart Flood isn't begun anew: its thread gets a second message, saying that it
  // didn't work.
  await vi.waitFor(async () => expect((await said(back))[1]).toHaveLength(2), 20_000)
  const { programs } = await back('GET', `${path}/programs`)
  const { reason, nextRunAt } = programs.find(({ id }: { id: string }) => id === flood).execution
  expect((await said(back))[1]).toEqual([begun('Flood'), `It didn’t work: ${reason}`])
  expect(Date.parse(nextRunAt)).toBeGreaterThan(options.clock.now())
  // Depth and Flood have one conversation each; the restart added none.
  expect((await back('GET', path)).threads).toHaveLength(2)
})
