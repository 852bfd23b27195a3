/*
 * Holds the channel table to its own rules as plain data, without a host or a page. The first
 * tests sweep every channel name and feed the page-side schemas lists that are too long or empty.
 * A table of good and bad lists then tries single lines at their limits. The last test goes
 * through `checkValues` as a host would, so the thrown message and the replaced board are covered
 * too.
 */
import { expect, test } from 'vitest'
import { checkValues } from './check.ts'
import { channels } from './table.ts'
import type { ChannelName, Handlers, WindowInvocation } from './types.ts'

const names = Object.keys(channels) as ChannelName[]
const uuid = '0b7c1d2e-3f40-4a5b-8c6d-7e8f90a1b2c3'
/**
 * Letters rather than digits, so that the upper-case copy in the cases really differs from it.
 */
const grant = 'a'.repeat(64)

test('all channels are named in one way', () => {
  // Filtering for the offenders, instead of asserting on each name, makes a failure print the
  // names that break the pattern.
  expect(names.filter((name) => !/^vl:[a-z]+(-[a-z]+)*$/.test(name))).toEqual([])
})

const passes = (name: ChannelName, values: unknown[]) => {
  // A push line has no `values`, so its `way` must be ruled out first; push channels therefore
  // count as passing nothing.
  const channel = channels[name]
  return channel.way !== 'push' && channel.values.safeParse(values).success
}

test('no channel takes a value that its line does not name', () => {
  // Nine is more than the longest signature in the table, which has four values, so a tuple that
  // keeps its length refuses the list whatever its schemas think of null.
  const surplus = names.filter((name) =>
    passes(
      name,
      Array.from({ length: 9 }, () => null),
    ),
  )
  expect(surplus).toEqual([])
  // Besides the channels without values, this finds `vl:vuzez-publish`, whose `catch` turns even a
  // missing board into null.
  const silent = names.filter((name) => passes(name, []))
  // All of these take nothing; the board that is none is the handler's to refuse.
  expect(silent.filter((name) => passes(name, [null]))).toEqual(['vl:vuzez-publish'])
})

// What a page sends, and how it breaks the rule.
const cases: [channel: ChannelName, good: unknown[][], bad: unknown[][]][] = [
  ['vl:drafts-checked', [[uuid, { saved: true, active: false }]], [[uuid], ['x', { saved: true, active: false }]]],
  ['vl:open-external', [['https://example.org/a?b']], [['example'], [`https://e.org/${'a'.repeat(4096)}`]]],
  ['vl:save-file-copy', [['/v1/workspace/files/read?path=a', 'a']], [['/v1/workspace/files/read', 'a']]],
  ['vl:workspace-search-text', [['a'], ['a', { maxMatches: 200 }]], [['a', null], ['a', { regex: true }], ['']]],
  ['vl:open-in-open', [['zed', null]], [['zed'], [null, null]]],
  ['vl:plugin-ui-prepare', [[`user/${'0'.repeat(12)}/a`, 'workpane.panel']], [['a', 'workpane.panel']]],
  ['vl:plugin-ui-bind', [[grant]], [[grant.toUpperCase()], [`${grant}a`]]],
  [
    'vl:voice-call-start',
    [[uuid, 'xai', 'm']],
    [
      [uuid, 'other', 'm'],
      [uuid, 'xai', ''],
    ],
  ],
  ['vl:notify-badge', [[0], [999]], [[1000], [-1], [1.5], ['1']]],
  [
    'vl:terminal-open',
    [[{ cols: 2, rows: 1 }, null, null]],
    [[{ cols: 1, rows: 1 }, null, null], [{ cols: 2, rows: 1 }]],
  ],
  [
    'vl:terminal-write',
    [[uuid, 'a'.repeat(65_536)]],
    [
      [uuid, 'a'.repeat(65_537)],
      [uuid, '😀'.repeat(32_769)],
    ],
  ],
  ['vl:worktrees-inspect', [[null], ['/a'], ['C:\\a']], [[], ['a'], ['/a\0']]],
  [
    'vl:worktrees-bring-back',
    [
      ['b', null],
      ['b', null, 'ff'],
    ],
    [['b'], ['b', null, 'octopus']],
  ],
  [
    'vl:browser',
    [
      [{ op: 'back' }, null],
      [{ op: 'visible', visible: true }, 3],
    ],
    [[{ op: 'back' }], [{ op: 'eval' }, 0]],
  ],
  ['vl:floating-size', [[48], [480]], [[47], [481]]],
  ['vl:floating-prefs-shortcut', [[null], ['Alt+Space']], [[], ['a'.repeat(65)]]],
]

test.each(cases)('%s takes what its line says', (name, good, bad) => {
  for (const values of good) expect(passes(name, values), JSON.stringify(values)).toBe(true)
  // The label is cut because some bad lists are huge. The emoji one is 32,769 characters but
  // 65,538 UTF-16 units, so it breaks a limit of 65,536 that counts units.
  for (const values of bad) expect(passes(name, values), JSON.stringify(values).slice(0, 200)).toBe(false)
})

test('a handler gets its values checked and typed', () => {
  interface Window {
    folder: string
  }
  // `satisfies` types the parameters from the table, yet keeps both handlers known as present, so
  // they can be passed to `ask` below without a check for undefined.
  const handlers = {
    'vl:open-folder': (window, folder) => folder === window.folder,
    'vl:vuzez-publish': (_, board) => board !== null,
  } satisfies Partial<Handlers<Window>>

  // The check runs while the arguments are being built, so a refused list throws before the
  // handler is entered.
  const ask = <Name extends WindowInvocation>(name: Name, handler: Handlers<Window>[Name], ...sent: unknown[]) =>
    handler({ folder: '/a' }, ...checkValues(name, sent))

  expect(ask('vl:open-folder', handlers['vl:open-folder'], '/a')).toBe(true)
  // Two values meet a tuple of one, so the length is refused although the folder itself is right.
  expect(() => ask('vl:open-folder', handlers['vl:open-folder'], '/a', 1)).toThrow('Too big')
  // The board fails its schema, becomes null through `catch`, and the handler answers false
  // instead of the check throwing.
  expect(ask('vl:vuzez-publish', handlers['vl:vuzez-publish'], { jobs: 'many' })).toBe(false)

  // The rule's own words, on the field that breaks it.
  const envelope = { target: 'platform', method: 'GET', path: '/api/me', expectedWorkspace: null }
  // The pattern spans two lines because `prettifyError` puts the path of the field beneath the
  // message.
  expect(() => checkValues('vl:request', [envelope])).toThrow(
    /A workspace expectation belongs to an Engine request\n.*expectedWorkspace/,
  )
})
