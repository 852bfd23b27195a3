/*
 * Saves to a file from within the note that a write makes before its draft, and expects the write
 * to be refused, with the person's text left on the disk.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createFiles } from './files.ts'
import { createFixture } from './fixture.ts'

it('doesn’t replace what somebody saves while the new file is still on its way to the disk', async () => {
  const at = createFixture()
  onTestFinished(at.remove)
  at.write('a.txt', 'old\n')
  const inside = await at.workspaces.enter(at.folder)
  // The draft is noted when it is known what lies there, and before it is written.
  const files = createFiles({
    // This lands after the revision has matched, so only the comparison just before the rename can
    // notice it.
    inTurn: (_, work) => work(async () => at.write('a.txt', 'the person’s\n')),
    clear: async () => {},
  })
  const { revision } = await files.read(inside, 'a.txt')
  await expect(files.write(inside, 'a.txt', 'the agent’s\n', revision)).rejects.toMatchObject({ why: 'changed' })
  expect(readFileSync(join(at.folder, 'a.txt'), 'utf8')).toBe('the person’s\n')
})
