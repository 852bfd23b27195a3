/*
 * Takes one conversation from a local project to the cloud and back, then fetches a second one
 * that began in the cloud. The same thread id is used on both sides: `engine` speaks to the local
 * Engine and `cloud` to the other side, while `arrived` waits for a move to reach its state. The
 * order matters, as the approval left open at the start is answered in the cloud, and the commit
 * made there is looked for in the worktree that comes back. The local project itself has to stay
 * as it was when the conversation left.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { until } from './helpers/processes.ts'
import { arrived, placementOf, twoPlaces } from './helpers/twoPlaces.ts'

test('a conversation goes on in the cloud with all that was open, and comes back with all that was done there', async () => {
  const places = await twoPlaces()
  const { engine, cloud, project, git, environment } = places
  const thread = await engine.begin(project)
  await engine.say(thread, 'list')
  await engine.events(thread, ({ event }) => event === 'turn.completed')
  await engine.request('PATCH', `/v1/threads/${thread}`, { permission_posture: 'ask' })
  await engine.say(thread, 'run git status --short')
  await engine.events(thread, ({ event }) => event === 'approval.required')
  // Kept to compare after the move, which may change neither the files of the project nor what git
  // says of them.
  const before = git('status', '--short')

  const to = { kind: 'cloud', environment_id: environment }
  const quote = await engine.request('POST', '/v1/placements/quote', { thread_id: thread, to })
  // No move has been made yet that could tell how long one takes, so there is no estimate. The
  // quote for the second conversation, further down, has a number.
  expect(quote).toMatchObject({ moves: { pendingApprovals: 1 }, seconds: null })
  await engine.request('POST', '/v1/placements', { thread_id: thread, to, operation_key: 'once' })
  await expect(engine.say(thread, 'too late')).rejects.toThrow('409')
  // It would come up again in the cloud.
  await expect(engine.request('DELETE', `/v1/threads/${thread}`, {})).rejects.toThrow('409')
  await arrived(places, thread, 'moved')
  expect([await engine.threads(), git('status', '--short')]).toEqual([[], before])
  // So other windows hear that it is no longer here.
  await engine.events(thread, ({ event }) => event === 'stream.end')

  const there = () => cloud('GET', `/v1/threads/${thread}/computer`)
  const operate = (kind: string, request: object) =>
    cloud('POST', `/v1/threads/${thread}/computer`, { operation: { kind, request } })
  // Gives undefined as long as there is no result or no open approval, so `until` goes on asking.
  const asked = async () => (await there()).result?.pending_approvals?.[0]?.id
  const said = async () =>
    (await there()).result.items
      .filter(({ kind }: { kind: string }) => kind === 'user_message')
      .map(({ detail }: { detail: string }) => detail)
  const approval = await until('it is asked again', asked, 30_000)
  expect(await said()).toEqual(['list', 'run git status --short'])
  await operate('approve', { id: approval, decision: 'allow' })
  // False until the last turn has completed, then the items as one text. `until` hands that text
  // on, so the output of the command can be searched in it.
  const done = async () => {
    const { result } = await there()
    return result.turns.at(-1).status === 'completed' && JSON.stringify(result.items)
  }
  const status = await until('it is done', done, 30_000)
  for (const line of [' D gone', ' M changed', '?? staged', '?? new']) expect(status).toContain(line)

  await cloud('PATCH', '/api/policy-settings', { scope: 'account', settings: { profile: 'full_access' } })
  // The commit names the path `there`, so just this file goes into it. `open` is written
  // afterwards and stays uncommitted, so both kinds of change have to come back.
  const change = 'run echo there > there && git add there && git commit -qm Second there && echo open > open'
  await operate('turn', { prompt: change, operation_key: 'change' })
  // The third message has to be there first. Otherwise the turn before, which is already
  // completed, would be taken for this one.
  await until('that is done', async () => (await said()).length === 3 && (await done()), 30_000)

  await engine.request('POST', '/v1/placements', { thread_id: thread, to: { kind: 'this-mac' }, operation_key: 'back' })
  await arrived(places, thread, 'home')
  const { receipt } = (await placementOf(places, thread))!
  const worktree = receipt!.worktree!
  const back = (...args: string[]) => execFileSync('git', args, { cwd: worktree, encoding: 'utf8' }).trim()
  expect(worktree).toContain(join(project, '.ridavuz', 'worktrees'))
  expect(back('log', '--format=%s')).toBe('Second\nFirst')
  // `gone` stays deleted, while the committed `there` and the uncommitted `open` have both
  // arrived. The project's `secret` isn't in the list: it didn't travel, and is still found in the
  // project below.
  expect(readdirSync(worktree).sort()).toEqual(
    ['.git', '.gitignore', 'changed', 'kept', 'new', 'open', 'staged', 'there'].sort(),
  )
  expect(readFileSync(join(worktree, 'changed'), 'utf8')).toBe('changed here')
  const [listed] = await engine.threads()
  expect([listed?.id, listed?.workspace, (await cloud('GET', '/v1/threads/summary')).length]).toEqual([
    thread,
    worktree,
    0,
  ])
  await engine.say(thread, 'list')
  const items = (await engine.thread(thread)).items.filter(({ kind }) => kind === 'user_message')
  expect(items.map(({ detail }) => detail)).toEqual(['list', 'run git status --short', change, 'list'])
  expect(existsSync(join(project, 'secret'))).toBe(true)

  // What began there has no checkout here: it gets a folder of its own.
  const { id, computerId } = await cloud('POST', '/v1/threads', { title: 'Begun there' })
  await cloud('POST', `/api/computers/${computerId}/start`, {})
  const begin = { kind: 'turn', request: { prompt: 'run echo made > made', operation_key: 'made' } }
  await cloud('POST', `/v1/threads/${id}/computer`, { operation: begin })
  const isMade = async () => (await cloud('GET', `/v1/threads/${id}/computer`)).result?.turns.at(-1)?.status
  await until('it is made', async () => (await isMade()) === 'completed', 30_000)
  // A conversation that began in the cloud has the same state as one that was moved there, so it
  // can be fetched by the same route.
  expect((await placementOf(places, id))?.state).toBe('moved')
  // It will take about as long as the one before.
  const way = { thread_id: id, to: { kind: 'this-mac' } }
  expect(await engine.request('POST', '/v1/placements/quote', way)).toMatchObject({ seconds: expect.any(Number) })
  await engine.request('POST', '/v1/placements', { ...way, operation_key: 'fetch' })
  await arrived(places, id, 'home')
  const own = (await placementOf(places, id))!.receipt!.worktree!
  expect(readFileSync(join(own, 'made'), 'utf8')).toBe('made\n')
  expect((await engine.threads()).find((one) => one.id === id)).toMatchObject({ title: 'Begun there', workspace: own })
  const isTrusted = async (one: string) =>
    (await engine.request<{ workspace_trusted: boolean }>('GET', `/v1/workspace/status?thread_id=${one}`))
      .workspace_trusted
  // The worktree of the person's own project is trusted when it comes back. The new folder, made
  // for what began in the cloud, is not.
  expect([await isTrusted(thread), await isTrusted(id)]).toEqual([true, false])
  // What never left can't be fetched, and stays.
  const never = await engine.begin(project)
  const fetched = engine.request('POST', '/v1/placements', { thread_id: never, to: { kind: 'this-mac' } })
  await expect(fetched).rejects.toThrow('409')
  expect((await engine.thread(never)).thread.id).toBe(never)
}, 180_000)
