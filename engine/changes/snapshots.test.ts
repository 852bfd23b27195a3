/*
 * Checks how snapshots get on after trouble: an earlier one must outlive a git failure, and a
 * folder given up as too large must be tried again later. Both use real files and a real git.
 */
import { rmSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createTestClock, systemClock as clock } from '#core/clock.ts'
import { createFixture } from '#engine/workspace/fixture.ts'
import { createSnapshots, largestFile } from './snapshots.ts'

it('still knows what was there when git has failed in between', async () => {
  const { folder, home, write, remove, workspaces } = createFixture()
  onTestFinished(remove)
  const { run } = workspaces
  let isBroken = false
  const program: typeof run.program = (start) =>
    run.program(isBroken && start.args.includes('update-index') ? { ...start, args: ['no-such-command'] } : start)
  const { snapshot } = createSnapshots({ clock, place: join(home, 'git'), run: { ...run, program } })
  write('mine.txt', 'mine\n')
  const first = await snapshot(folder)
  write('new.txt', 'new\n')
  isBroken = true
  expect(await snapshot(folder)).toBeNull()
  isBroken = false
  // Taking this brings the shared index up to date, so the first snapshot can still find `new.txt`
  // only through its own copy.
  const second = await snapshot(folder)
  const { files } = (await first!.compare(join(home, 'copies')))!
  expect(files.map(({ path }) => path)).toEqual(['new.txt'])
  await second?.forget()
})

it('looks again at a folder that was too much, whatever the clock was set to meanwhile', async () => {
  const { folder, home, write, remove, workspaces } = createFixture()
  onTestFinished(remove)
  const clock = createTestClock()
  const { snapshot } = createSnapshots({ clock, place: join(home, 'git'), run: workspaces.run })
  // 21 files of 10 MiB are 210 MiB, over the 200 allowed. At exactly `largestFile` each still
  // counts towards the sum.
  for (let name = 0; name < 21; name++) {
    write(`large/${name}`, '')
    truncateSync(join(folder, `large/${name}`), largestFile)
  }
  expect(await snapshot(folder)).toBeNull()
  rmSync(join(folder, 'large'), { recursive: true })
  expect(await snapshot(folder)).toBeNull()
  clock.set(clock.now() - 7_200_000)
  // Ten minutes pass, the whole rest, though the time of day is now earlier.
  await clock.advance(600_000)
  expect(await snapshot(folder)).not.toBeNull()
})
