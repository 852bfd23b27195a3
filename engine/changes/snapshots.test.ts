import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { systemClock as clock } from '#core/clock.ts'
import { createFixture } from '#engine/workspace/fixture.ts'
import { createSnapshots } from './snapshots.ts'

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
  const second = await snapshot(folder)
  const { files } = (await first!.compare(join(home, 'copies')))!
  expect(files.map(({ path }) => path)).toEqual(['new.txt'])
  await second?.forget()
})
