import { expect, test } from 'vitest'
import { MENU_COMMANDS } from '#core/keys/menuCommands.ts'
import { findAction, isActionOffered } from '#renderer/shell/actions/registry.ts'

// As a page does it: whatever exists fills its slots.
// biome-ignore lint/plugin: the top of a page may import all that is below it
import.meta.glob('#renderer/**/register.ts', { eager: true })

test('the application menu offers exactly those of its commands that a page can carry out', () => {
  const offered = Object.keys(MENU_COMMANDS).map((id) => {
    const action = findAction(id)
    return [id, action !== undefined && isActionOffered(action)]
  })
  expect(MENU_COMMANDS).toEqual(Object.fromEntries(offered))
})
