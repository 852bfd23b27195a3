/*
 * Runs `createUnchanged` on a real folder with a repository of its own beside it. Each case takes
 * marks, makes one change and asks again; what git ignores must go unnoticed, all else must not.
 */
import { chmodSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, it, onTestFinished } from 'vitest'
import { createFixture } from '#engine/workspace/fixture.ts'
import { lookAtLeftOut } from './leftOut.ts'
import { createUnchanged } from './marks.ts'
import { openOwnGit } from './ownGit.ts'

type At = ReturnType<typeof createFixture>

async function begin() {
  const at = createFixture()
  onTestFinished(at.remove)
  at.write('.gitignore', 'made/\n*.log\n')
  for (const path of ['a.txt', 'made/x', 'logs/a.log']) at.write(path, 'one')
  for (const path of ['empty/deep', 'logs/deep', 'made/deep']) mkdirSync(join(at.folder, path), { recursive: true })
  const git = await openOwnGit({ run: at.workspaces.run, place: join(at.home, 'git'), largestFile: 1e6 }, at.folder)
  const { ignored } = (await lookAtLeftOut(git!))!
  return { at, follow: (since: number) => createUnchanged(git!, since, ignored.has) }
}

// The last value is the answer expected after the change. "two" is as long as "one", so only the
// times in the mark can differ; a new file shows by the mark of its folder.
it.each<[string, (at: At) => void, boolean]>([
  ['nothing', () => {}, true],
  ['what git ignores', ({ write }) => write('made/deep/new.txt', ''), true],
  ['a file, and not its length', ({ write }) => write('a.txt', 'two'), false],
  ['the rights of a file', ({ folder }) => chmodSync(join(folder, 'a.txt'), 0o700), false],
  ['a file that goes', ({ folder }) => rmSync(join(folder, 'a.txt')), false],
  ['the first file of a folder', ({ write }) => write('empty/deep/new.txt', ''), false],
  ['the first one that isn’t ignored', ({ write }) => write('logs/deep/new.txt', ''), false],
])('tells without git whether anything has changed: %s', async (_, change, isSame) => {
  const { at, follow } = await begin()
  // A minute ahead, less the 2 seconds for fresh files, puts the limit 58 seconds from now: files
  // just written pass as old enough.
  const isUnchanged = follow(Date.now() + 60_000)
  // Also waits until the marks are taken; otherwise they could already include the change.
  expect(await isUnchanged()).toBe(true)
  // Time goes on in steps.
  await pause(20)
  change(at)
  expect(await isUnchanged()).toBe(isSame)
})

it('doesn’t trust the mark of a file that could change again in the same moment', async () => {
  const { follow } = await begin()
  // Here the limit is 2 seconds ago and the files are younger, so no marks are kept and the answer
  // is false.
  expect(await follow(Date.now())()).toBe(false)
})
