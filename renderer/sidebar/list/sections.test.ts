/*
 * Checks how conversations are arranged into sections, which sections start shut, and how a row
 * names its place, all without a page. Short records are turned into sessions by the same
 * functions that the list uses, then arranged, and the result is written as one line of text to
 * compare. A case gives only what differs from the usual arrangement.
 */
import { describe, expect, it } from 'vitest'
import { projectFinder } from '#renderer/foundation/projects/finder.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { rowStateOf } from '#renderer/foundation/state/summaries/rowState.ts'
import { summaryOf } from '#renderer/foundation/state/summaries/summaries.ts'
import type { VuzezStateName } from '#renderer/foundation/thread/types.ts'
import { createMarks } from '#renderer/sidebar/actions/marks.ts'
import { rowPlaceLabel } from '#renderer/sidebar/row/rowProps.ts'
import { type Arrangement, arrangeSections, isSectionShut } from './sections.ts'
import { describeSession } from './session.ts'

/**
 * The named fields describe the window's side of a conversation. Anything else is handed on as a
 * field of the Engine's listing, except that "watched" also marks it as watched by the Vuzez.
 */
interface Given {
  state?: VuzezStateName
  group?: boolean
  /** Where it works, if only the window knows it: the Engine's list is full. */
  followedIn?: string
  [listed: string]: unknown
}

/** The first is the newest. */
function sessionsOf(given: Record<string, Given>) {
  // No endings are known, so a watched conversation has only the Engine's summary to tell how it
  // ended. The window's folder is /own, which is where conversations without a workspace are
  // placed.
  const around = {
    ...{
      marks: createMarks().getState(),
      jobIds: new Set(Object.keys(given).filter((id) => given[id]!['watched'])),
      endings: new Map(),
      isEngineGone: false,
      windowFolder: '/own',
    },
    ...{ destinations: new Set<string>(), cloudIds: new Set(['lab']), computerLabels: new Map() },
  }
  return Object.entries(given).map(([id, { state = 'resting', group = false, followedIn: folder, ...listed }], at) => {
    // Each one is a millisecond older than the one before, so the order in which they are given is
    // also the order by time.
    const summary = summaryOf({ id, updated_at: new Date(1e12 - at).toISOString(), ...listed })
    const row = { id, title: id, group, row: rowStateOf(state), ...(folder && { folder }) } as RosterRow
    // With a folder that only the window knows, the summary is withheld. The session must then
    // take its folder from the row, as c does with /dock in the case by project.
    return describeSession(id, row, folder ? undefined : summary, around)
  })
}

const usual: Arrangement = {
  ...{ grouping: 'status', sort: 'updated', customOrder: [], pinned: new Set(), autoPin: true, activeId: null },
  ...{ windowFolder: '/own', scratchFolder: '/scratch' },
  projectOf: projectFinder([{ id: 'p', name: 'Pier', folders: ['/dock', '/pier'] }], '/scratch'),
  environments: [{ id: 'lab', name: 'Lab' }],
}

/** "Heading: a >b", with a sign for each level. */
function outline(given: Record<string, Given>, how: Partial<Arrangement>) {
  // The depths come from all sections together and are looked up by id. A section without heading
  // comes out as ": a".
  const { sections, depths } = arrangeSections(sessionsOf(given), { ...usual, ...how })
  const name = ({ id }: { id: string }) => '>'.repeat(depths.get(id) ?? 0) + id
  return sections.map(({ label, rows }) => `${label}: ${rows.map(name).join(' ')}`).join(' | ')
}

const at = (workspace: string) => ({ workspace })
const child = (parent: string) => ({ parent_thread_id: parent })
/**
 * An id other than "lab" is unknown to the surroundings and has no name, so "gone" ends up under
 * the general heading for the cloud.
 */
const on = (id: string) => ({ environment: { id, provider_kind: 'cloud' } })

// Each case has a name, the conversations, what differs from the usual arrangement, and the
// outline. In the first, c is running but isn't pinned, since by status it has a section already;
// b failed unread and is listed as failed, while the failure in "read" was seen and counts as
// idle. In the case with the ring, x and y name each other as parent, so neither can come first;
// both must still appear, at the top level, as does d, whose parent isn't listed.
it.each<[string, Record<string, Given>, Partial<Arrangement>, string]>([
  [
    'by status, where only the person pins',
    {
      ...{ a: {}, b: { latest_turn_status: 'failed', unread: true }, c: { state: 'running' } },
      ...{ d: { pending_attention_count: 1 }, e: {}, read: { latest_turn_status: 'failed' } },
    },
    { pinned: new Set(['e']) },
    'Pinned: e | Needs you: d | In progress: c | Failed: b | Idle: a read',
  ],
  [
    'what failed while nobody looked, also where the Vuzez watches and has seen nothing end',
    {
      lost: { latest_turn_status: 'failed', unread: true, watched: true },
      read: { latest_turn_status: 'failed', watched: true },
    },
    {},
    'Failed: lost | Idle: read',
  ],
  ['the open one as seen', { a: { state: 'ready' }, b: { state: 'ready' } }, { activeId: 'a' }, 'Ready: b | Idle: a'],
  ['a lone one without heading, shared ones last', { g: { group: true }, a: {} }, {}, ': a | Groups: g'],
  ['work at the top', { a: {}, b: { state: 'running' } }, { grouping: 'none' }, 'Pinned: b | : a'],
  [
    'by folder: own first, worktrees with their repository, temporary ones last',
    { t: at('/tmp/x'), a: at('/pier'), s: at('/scratch'), w: at('/pier/.ridavuz/worktrees/w'), o: {} },
    { grouping: 'repo' },
    'own: o | pier: a w | No folder: s | Temporary: t',
  ],
  ['by folder without folders', { s: at('/scratch') }, { grouping: 'repo' }, ': s'],
  [
    'by project',
    { a: {}, b: at('/pier/deep'), c: { followedIn: '/dock' } },
    { grouping: 'project' },
    'Pier: b c | No project: a',
  ],
  [
    'by environment',
    { a: on('lab'), b: on('gone'), c: {} },
    { grouping: 'environment' },
    'This computer: c | Cloud: b | Lab: a',
  ],
  [
    'children after their parent, a ring at the end',
    { x: child('y'), c: child('b'), y: child('x'), b: child('a'), a: {}, d: child('elsewhere') },
    { grouping: 'none' },
    ': a >b >>c d x y',
  ],
  ['new ones above an own order', { a: {}, b: {}, n: {} }, { sort: 'custom', customOrder: ['b', 'a'] }, 'Idle: n b a'],
])('arranges %s', (_name, given, how, expected) => {
  expect(outline(given, how)).toBe(expected)
})

describe('of many folders', () => {
  // Four ordinary folders are enough for some to start shut. The unread failure makes c matter
  // wherever it stands, and t lies in a temporary folder, which is treated apart.
  const given = {
    a: at('/a'),
    b: at('/b'),
    c: { ...at('/c'), latest_turn_status: 'failed', unread: true },
    d: at('/d'),
    t: at('/tmp/t'),
  }

  // With no choices, a is open as the first folder and c for its failure, while b, d and the
  // temporary one are shut. Opening t opens its section too. In the last case the choices shut a
  // although it is first and open d, b is open for its active conversation, and c still for its
  // failure.
  it.each([
    [{}, null, 'a c'],
    [{}, 't', 'a c Temporary'],
    [{ 'folder:/a': true, 'folder:/d': false }, 'b', 'b c d'],
  ])('with the choices %j and %s open, these are open: %s', (chosen, activeId, expected) => {
    const { sections } = arrangeSections(sessionsOf(given), { ...usual, grouping: 'repo' })
    const open = sections.filter((section) => !isSectionShut(section, sections, chosen, { ...usual, activeId }))
    expect(open.map(({ label }) => label).join(' ')).toBe(expected)
  })
})

// The name of a folder is enough unless it is ambiguous, as "app" is here; then the path is shown.
// Under the folder's own heading, or in the scratch folder, there is nothing to add.
it.each([
  ['/home/mara/a/app', 'all', '~/a/app'],
  ['/home/mara/site', 'all', 'site'],
  ['/home/mara/site', 'folder:/home/mara/site', null],
  ['/scratch', 'all', null],
])('names the place %s in the section %s', (folder, section, label) => {
  const places = { scratchFolder: '/scratch', ambiguous: new Set(['app']) }
  expect(rowPlaceLabel({ local: true, folder, sharedPlace: null }, section, places)).toBe(label)
})
