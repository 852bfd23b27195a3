/*
 * Sends a folder inside a repository to a second place and back through a bare repository,
 * checking files, branch, history and trust on the way.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createFixture } from '#engine/workspace/fixture.ts'
import { createWorktrees } from '#engine/workspace/worktrees.ts'
import { createHaulage } from './work.ts'

test('what works in one folder of a repository takes all of it along, both ways, though only that folder is trusted', async () => {
  const { home, folder, workspaces, write, git, remove } = createFixture()
  onTestFinished(remove)
  const { trust } = workspaces
  const haulage = createHaulage({ workspaces, worktrees: createWorktrees(workspaces) })
  const meeting = { address: join(home, 'meeting.git'), key: 'key' }
  await git('init', '--quiet', '--bare', meeting.address)
  await git('init', '--quiet')
  write('part/one', 'one')
  await git('add', '.')
  await git('commit', '--quiet', '--message=First')
  write('beside', 'beside')
  const part = join(folder, 'part')
  // The repository around `part` stays untrusted, yet `beside` has to travel too.
  await trust.set(part, true)

  const there = await haulage.takeInto(
    join(home, 'cloud'),
    meeting,
    await haulage.send(part, meeting, () => 'said'),
    true,
  )
  expect(there).toEqual({ folder: join(home, 'cloud', 'part'), branch: 'main', more: 'said' })
  // Still untracked, because `send` stages into a copy of the index.
  expect(await git('status', '--short')).toBe('?? beside\n')

  await haulage.prepare(there.folder)
  const parcel = await haulage.send(there.folder, meeting, () => 'said there')
  const back = await haulage.takeBeside(part, meeting, parcel, true)
  // The branch is `main` plus `-from-cloud`; a number would follow only if that name were taken.
  expect(back).toMatchObject({ branch: 'main-from-cloud', more: 'said there' })
  // The commit that carried the uncommitted files stays out of the history.
  expect(await git('-C', back!.folder, 'log', '--format=%s')).toBe('First\n')
  // `back.folder` is `part` within the new worktree, so `beside` lies one level up.
  expect(readFileSync(join(back!.folder, '..', 'beside'), 'utf8')).toBe('beside')
  expect([await trust.isTrusted(back!.folder), existsSync(join(back!.folder, 'one'))]).toEqual([true, true])
})
