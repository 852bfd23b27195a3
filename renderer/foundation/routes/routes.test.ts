/*
 * Checks that hashes are read into routes and written back in one form, and that the page's
 * address moves as places are opened, synced and closed. A table drives each hash through
 * parseRoute and formatRoute; a second test goes the other way, from route to hash and back. The
 * last group works on the global location and history, which its tests share along with the
 * registered closer of the settings, so the hash and the closer are reset before each test.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { readHash, subscribeHash, writeHash } from './hash.ts'
import {
  closeSettings,
  leaveDisallowedPlace,
  navigateTo,
  openSettings,
  registerSettingsClose,
  syncRoute,
} from './navigation.ts'
import { CONVERSATION_PANES, CUSTOMIZE_PAGES, formatRoute, type HashRoute, parseRoute } from './routes.ts'
import { ORGANIZATION_PAGES, SETTINGS_PAGES } from './settingsPages.ts'

/**
 * Just the lengths that the patterns ask for: 16 digits twice make the 32 after "pm_", and "0a"
 * twelve times makes the 24 after "artifact_". One digit more, as in a row of the table, is
 * already unknown.
 */
const room = `pm_${'0123456789abcdef'.repeat(2)}`
const artifact = `artifact_${'0a'.repeat(12)}`

/** Hash, where it leads, and its one form if that is another. The kind stands before the colon, then the fields. */
const table = `
  |home|#/
  #|home|#/
  #///|home|#/
  #/c/abc|conversation: abc
  #//c//abc/|conversation: abc|#/c/abc
  #/c/abc/review|conversation: abc review
  #/c/abc/review/x|unknown: /c/abc/review/x|#/
  #/c/abc/notes|unknown: /c/abc/notes|#/
  #/c/a.b|unknown: /c/a.b|#/
  #/c/${'x'.repeat(129)}|unknown: /c/${'x'.repeat(129)}|#/
  #/join/abcd|invite: abcd|#/invite/abcd
  #/invite/abc|unknown: /invite/abc|#/
  #/p/team-1|project: team-1|#/projects/team-1
  #/p|unknown: /p|#/
  #/projects|projects
  #/projects?project=team-1&thread=${room}|project: team-1 ${room}|#/projects/team-1?thread=${room}
  #/projects?project=a&project=b|unknown: /projects|#/
  #/projects?thread=${room}|unknown: /projects|#/
  #/projects/team-1?thread=pm_1|unknown: /projects/team-1|#/
  #/a/${artifact}|artifacts: ${artifact}
  #/a/${artifact}0|unknown: /a/${artifact}0|#/
  #/board|command|#/command
  #/pull-requests|pulls|#/pulls
  #/work/1|unknown: /work/1|#/
  #/routines|routines|#/automations
  #/customize/fleets|customize: ossels|#/customize/ossels
  #/customize/fleets/1|unknown: /customize/fleets/1|#/
  #/people?row=members|settings: org-members members|#/settings/org-members?row=members
  #/org/audit|settings: org-audit|#/settings/org-audit
  #/org/billing|unknown: /org/billing|#/
  #/settings/trust?row=sandbox|settings: general sandbox|#/settings/general?row=sandbox
  #/settings/trust|settings: general permission_posture|#/settings/general?row=permission_posture
  #/settings/models?row=a%20b|settings: models|#/settings/models
  #/settings/org-members?organization=o1|settings: org-members o1
  #/settings/general?organization=o1|unknown: /settings/general|#/
  #/settings?organization=o1|unknown: /settings|#/
  #/settings/projects/a%2Eb|settings: project a.b
  #/settings/projects/%E0|unknown: /settings/projects/%E0|#/
  #/settings/project|unknown: /settings/project|#/
  #/settings/projects|unknown: /settings/projects|#/
  #/constructor|unknown: /constructor|#/`

/**
 * Puts a route into the words of the table's second column. A place is unwrapped first, so its own
 * kind comes out instead of "place". Null fields are dropped, and the values keep the order in
 * which the parser set them, which the rows rely on.
 */
const describeRoute = (route: HashRoute) => {
  const { kind, ...fields } = route.kind === 'place' ? route.place : route
  const values = Object.values(fields).filter((value) => value !== null)
  return values.length > 0 ? `${kind}: ${values.join(' ')}` : kind
}

// The text starts with a line break, so its first piece is empty and is cut off. The first row
// starts with a bar, which stands for the empty hash.
it.each(
  table
    .split('\n')
    .slice(1)
    .map((line) => line.trim().split('|')),
)('%s leads to %s', (hash = '', where, own) => {
  const route = parseRoute(hash)
  expect(describeRoute(route)).toBe(where)
  // A row of two columns has a hash that is already in its one form and must come back unchanged,
  // such as "#/projects".
  expect(formatRoute(route)).toBe(own ?? hash)
})

it('finds back to every route from its hash', () => {
  // 128 characters make the longest id that parses; the table has 129 as unknown.
  const ids = ['a', 'A_b-9', 'x'.repeat(128)]
  const keys = ['a.b', 'git:org@host', '..', 'x']
  // The page "project" is filtered out of the plain ones, since it doesn't parse without a key; it
  // comes with each of the keys instead.
  const routes: HashRoute[] = [
    { kind: 'home' },
    { kind: 'routines' },
    ...ids.flatMap((id): HashRoute[] => [
      ...[null, ...CONVERSATION_PANES].map((pane) => ({ kind: 'conversation', id, pane }) as const),
      { kind: 'place', place: { kind: 'project', id } },
      { kind: 'place', place: { kind: 'project', id, roomThread: room } },
    ]),
    ...[null, ...CUSTOMIZE_PAGES].map((page) => ({ kind: 'customize', page }) as const),
    ...(['projects', 'environments', 'command', 'pulls', 'work', 'artifacts'] as const).map(
      (kind) => ({ kind: 'place', place: { kind } }) as const,
    ),
    ...SETTINGS_PAGES.filter((page) => page !== 'project').map((page) => ({ kind: 'settings', page }) as const),
    ...keys.flatMap((project): HashRoute[] => [
      { kind: 'settings', page: 'project', project },
      { kind: 'settings', page: 'project', project, row: 'a.row' },
      ...Object.keys(ORGANIZATION_PAGES).map(
        (page) => ({ kind: 'settings', page, organization: project, row: 'r' }) as HashRoute,
      ),
    ]),
  ]
  for (const route of routes) expect(parseRoute(formatRoute(route))).toEqual(route)
})

describe('the address of the page', () => {
  beforeEach(() => {
    // A closer left from an earlier test would be called in place of going home.
    registerSettingsClose(null)
    writeHash('#/', true)
  })

  it('tells of each change once, also when nothing new is put on the way back', () => {
    const heard = vi.fn()
    const off = subscribeHash(heard)
    const steps = history.length
    writeHash('#/work', true)
    // Writing the same hash sends the event again, as does the bare one below; the listener drops
    // both because the hash equals the last one it saw.
    writeHash('#/work', true)
    dispatchEvent(new HashChangeEvent('hashchange'))
    expect([heard.mock.calls.length, history.length, readHash()]).toEqual([1, steps, '#/work'])
    off()
    writeHash('#/', true)
    expect(heard).toHaveBeenCalledTimes(1)
  })

  it('keeps other words for the same place, unless somebody goes there', () => {
    writeHash('#/board', true)
    // The hash and the route both format to "#/command", so syncRoute sees no difference.
    // navigateTo compares the hash as it is written, and so replaces it.
    syncRoute({ kind: 'place', place: { kind: 'command' } }, true)
    expect(readHash()).toBe('#/board')
    navigateTo({ kind: 'place', place: { kind: 'command' } }, true)
    expect(readHash()).toBe('#/command')
  })

  // "toString" is something that objects inherit, not a page, so it opens the settings as such.
  // The empty row is left out of the hash.
  it.each<[Parameters<typeof openSettings>[0], string]>([
    [undefined, '#/settings'],
    ['computer', '#/settings/application?row=this_computer'],
    ['org-usage', '#/settings/org-usage'],
    ['shortcuts', '#/settings/shortcuts'],
    ['toString', '#/settings'],
    [{ page: 'project', project: 'a.b', row: '' }, '#/settings/projects/a%2Eb'],
  ])('opens the settings at %j', (target, hash) => {
    openSettings(target)
    expect(readHash()).toBe(hash)
  })

  it('closes the settings as their owner says, and else goes home', () => {
    const close = vi.fn()
    openSettings()
    registerSettingsClose(close)
    closeSettings()
    // The mock doesn't navigate, so the hash shows that closeSettings left the rest to it.
    expect([close.mock.calls.length, readHash()]).toEqual([1, '#/settings'])
    registerSettingsClose(null)
    closeSettings()
    expect(readHash()).toBe('#/')
  })

  it('leaves a place that has closed, once it is known that it stays closed', async () => {
    writeHash('#/customize', true)
    let isOpen = false
    leaveDisallowedPlace('customize', () => isOpen)
    // The check waits in a microtask and runs after this line, so it finds the place open again
    // and leaves the hash alone.
    isOpen = true
    await Promise.resolve()
    expect(readHash()).toBe('#/customize')
    isOpen = false
    // Not the kind that the hash names, so this call moves nothing.
    leaveDisallowedPlace('routines', () => isOpen)
    leaveDisallowedPlace('customize', () => isOpen)
    // Both calls have merely queued their checks so far.
    expect(readHash()).toBe('#/customize')
    await Promise.resolve()
    expect(readHash()).toBe('#/')
  })
})
