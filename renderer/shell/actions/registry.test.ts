/*
 * Adds two commands in a browser and checks how key, slash name and menu find them, and that a
 * taken id is refused.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { chordBinding } from '#core/keys/chords.ts'
import { menuActions } from './menuActions.ts'
import { addActions } from './registry.ts'
import { lookupSlashName } from './slash.ts'
import { showBench } from './testing/bench.tsx'
import type { Action } from './types.ts'

test("a feature's command is found by key, slash name and menu, in its place whenever it was added", async () => {
  const ran: string[] = []
  const command = (id: Action['id']): Action => ({
    ...{ id, on: ['app', 'person'], label: 'files.open', group: 0, run: () => ran.push(id) },
    ...{ keys: chordBinding('F8'), slash: ['places'] },
  })
  addActions([command('file.open')])
  // Both commands share F8 and the slash name. This one is found by either, though added later, as
  // it stands ahead of file.open.
  addActions([command('projects.open')])

  const { context } = await showBench()
  await userEvent.keyboard('{F8}')
  expect([ran, lookupSlashName('places')]).toEqual([['projects.open'], { kind: 'action', id: 'projects.open' }])
  const listed = menuActions(context(), { kind: 'person', mention: 'ann' }).map(({ action }) => action.id)
  // The built-in mention stands between the two, so added commands aren't simply appended.
  expect(listed).toEqual(['projects.open', 'person.mention', 'file.open'])

  // The id belongs to a navigation action already, and the error names it.
  expect(() => addActions([command('app.new')])).toThrow('app.new')
  // @ts-expect-error It has no place in the order.
  command('projects.opened')
})
