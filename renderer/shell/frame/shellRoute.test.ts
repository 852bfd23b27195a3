/*
 * Checks that an address counts as unknown until its slot is filled, using one address for each
 * slot the window can fill.
 */
import { expect, onTestFinished, test } from 'vitest'
import { writeHash } from '#renderer/foundation/routes/hash.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { CustomizeSlot, PlacesSlot, RightPanelSlot, RoutinesSlot, SettingsSlot } from '#renderer/shell/slots.ts'
import { readShellRoute } from './shellRoute.ts'

test.each([
  ['#/c/a/terminal', 'conversation', RightPanelSlot],
  ['#/work', 'place', PlacesSlot],
  ['#/automations', 'routines', RoutinesSlot],
  ['#/customize', 'customize', CustomizeSlot],
  ['#/settings', 'settings', SettingsSlot],
] as const)('%s leads somewhere only once the window has it', (hash, kind, slot) => {
  writeHash(hash, true)
  // The address outlives a test, so it is emptied again before the next row reads it.
  onTestFinished(() => writeHash('', true))
  expect(readShellRoute()).toEqual({ kind: 'unknown', path: hash.slice(1) })
  fill<object>(slot, () => null)
  expect(readShellRoute().kind).toBe(kind)
})
