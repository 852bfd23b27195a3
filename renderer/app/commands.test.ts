/*
 * Holds the command registry to three rules: the menu lists what can be carried out, names and
 * keys are unambiguous, and a command with a key has a target that needs no selection. The eager
 * glob comes before the tests, because they read what the register modules have put in place.
 */
import { expect, test } from 'vitest'
import { canonicalChord } from '#core/keys/chords.ts'
import { MENU_COMMANDS } from '#core/keys/menuCommands.ts'
import { ACTIONS, findAction, isActionOffered } from '#renderer/shell/actions/registry.ts'
import { actionBindings } from '#renderer/shell/actions/shortcuts/bindings.ts'

// As a page does it: whatever exists fills its slots.
// biome-ignore lint/plugin: the top of a page may import all that is below it
import.meta.glob('#renderer/**/register.ts', { eager: true })

test('the application menu offers exactly those of its commands that a page can carry out', () => {
  const offered = Object.keys(MENU_COMMANDS).map((id) => {
    const action = findAction(id)
    return [id, action !== undefined && isActionOffered(action)]
  })
  // Both sides have the same ids, so this compares values: a command that the menu lists as true,
  // but that has no offered action, gives false here and fails.
  expect(MENU_COMMANDS).toEqual(Object.fromEntries(offered))
})

test('no two commands share a slash name or a key, and each key can be read', () => {
  const chords = (mac: boolean) =>
    ACTIONS.flatMap(({ id }) => actionBindings(id).map((keys) => canonicalChord(keys, mac)))
  for (const names of [ACTIONS.flatMap(({ slash = [] }) => slash), chords(true), chords(false)]) {
    // The set drops repeats and the filter drops empty results: ['a', 'a', ''] would be compared
    // with ['a'] and fail. Chords are made once for each platform, as two keys may differ on one
    // and coincide on the other.
    expect(names).toEqual([...new Set(names)].filter(Boolean))
  }
})

test('a key works without a target, so its command is one of the window or of the open conversation', () => {
  const deaf = ACTIONS.filter(({ keys, altKeys, on }) => {
    return (keys || altKeys) && !on.some((kind) => kind === 'app' || kind === 'conversation')
  })
  expect(deaf.map(({ id }) => id)).toEqual([])
})
