/*
 * Checks how words become postures, how those become options and a ring to go through, and how the
 * defaults that were read reach new conversations. Most tests are plain calls; the last one runs
 * through a fake host, the defaults store and the slot that register.ts fills, so that module is
 * imported for its effect alone. The store outlives a single test and is reset before each.
 */
import { beforeEach, expect, it } from 'vitest'
import { announceConfigChanged } from '#renderer/foundation/engine/configChanged.ts'
import { createFakeHost, lost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { newThreadDefaults } from '#renderer/foundation/slots.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { loadPermissionDefaults, permissionDefaults } from './defaults.ts'
import { lockPostureOptions, nextRingValue, permissionRingOptions, postureOptions, ringState } from './options.ts'
import { POSTURES, parsePosture, postureSetting, threadPosture } from './words.ts'
import './register.ts'

beforeEach(() => permissionDefaults.setState(permissionDefaults.getInitialState()))

// Case, outer blanks and hyphens don't count: ' On-Request ' becomes on_request, a spelling of
// ask. The word plan names a mode, so it gives no posture.
it.each([
  [' On-Request ', 'ask'],
  ['never', 'ask'],
  ['acceptEdits', 'accept_edits'],
  ['auto', 'auto_review'],
  ['YOLO', 'full_access'],
  ['plan', null],
  ['', null],
])('reads "%s" as %s', (word, posture) => expect(parsePosture(word)).toBe(posture))

it('reads back every posture that it writes', () => {
  expect(POSTURES.map((posture) => parsePosture(postureSetting(posture)))).toEqual(POSTURES)
})

it('takes the old flag only where a thread names no posture', () => {
  expect(threadPosture({ auto_approve: true })).toBe('full_access')
  expect(threadPosture({ auto_approve: true, permission_posture: 'ask' })).toBe('ask')
})

// The ring keeps its own order whatever the order of the offer, and plan is in it without being
// offered. In the third row auto_review stays because it holds now; in the fourth, nonsense
// matches no posture and drops out.
it.each([
  [null, 'ask', 'ask plan auto_review full_access'],
  [['full-access', 'on-request'], 'ask', 'ask plan full_access'],
  [['ask', 'full_access'], 'auto_review', 'ask plan auto_review full_access'],
  [['accept-edits', 'nonsense'], null, 'accept_edits plan'],
] as const)('offers of %j, standing at %s: %s', (offered, current, ring) => {
  expect(permissionRingOptions(offered, current).map(({ value }) => value)).toEqual(ring.split(' '))
})

it('tells asking by its edits where edits can be accepted', () => {
  expect(postureOptions(['ask', 'accept-edits'], null)[0]?.detail).toBe(translate('permission.detail.ask_edits'))
  expect(postureOptions(null, null)[0]?.detail).toBe(translate('permission.detail.ask'))
})

it('goes round what is enabled, and on behind full access once that was declined', () => {
  const options = permissionRingOptions(null, 'auto_review')
  const next = (state: ReturnType<typeof ringState>) => nextRingValue(state.ring, state.current)
  expect(next(ringState(options, 'auto_review', null))).toBe('full_access')
  // Declining at auto_review counts as standing at full_access, index 3 of 4, so the next index is
  // 4 % 4 = 0. Once the dial has moved to plan, the refusal no longer matters.
  expect(next(ringState(options, 'auto_review', 'auto_review'))).toBe('ask')
  expect(next(ringState(options, 'plan', 'auto_review'))).toBe('auto_review')
  // The lock leaves plan and auto_review enabled, so the step after auto_review wraps to plan.
  expect(next(ringState(lockPostureOptions(options, true, 'auto_review'), 'auto_review', null))).toBe('plan')
  // With an empty ring the index is 0 % 0, which is NaN, and the fallback answers.
  expect(nextRingValue([], 'ask')).toBe('plan')
})

it('begins conversations with the last defaults that were read, but never with outdated ones', async () => {
  const schema = (value: string) => ok({ settings: [{ key: 'permission_posture', value, editable: true }] })
  const fake = createFakeHost(() => schema('full-access'))
  await loadPermissionDefaults(fake.host)
  // A failed read must keep what the earlier one brought.
  fake.answers = () => lost
  await loadPermissionDefaults(fake.host)
  expect(newThreadDefaults()).toEqual({ permission_posture: 'full_access' })

  let answerLate = () => {}
  fake.answers = () => new Promise((done) => (answerLate = () => done(schema('full-access'))))
  const late = loadPermissionDefaults(fake.host)
  // The change comes while a read is under way: the old defaults go at once, and the late answer
  // must not bring them back. That late call resolves to the newer posture instead of its own.
  announceConfigChanged()
  expect(newThreadDefaults()).toEqual({})
  fake.answers = () => schema('ask')
  await loadPermissionDefaults(fake.host)
  answerLate()
  expect((await late).posture).toBe('ask')
  expect(newThreadDefaults()).toEqual({ permission_posture: 'ask' })
})
