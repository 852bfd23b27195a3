/*
 * Checks the usage panel in a rendered window, the command that opens it, the store behind it and
 * the functions that word its limits. Window tests get their answers from a fake host, while the
 * store runs on a test clock, so that a minute passes at once. Whether an answer was kept or
 * shared is seen by counting the requests to '/v1/usage'. Importing register.ts is needed for its
 * effect alone: it adds the 'usage.view' action that one test looks up.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createTestClock } from '#core/clock.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { findAction } from '#renderer/shell/actions/registry.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { EffortPill } from './EffortPill.tsx'
import './register.ts'
import { usageWindowLabel, usageTone, usageResetText } from './limits.ts'
import { createUsageStore, usageSince } from './usage.ts'
import { UsageTrigger } from './UsageTrigger.tsx'

const agent = (id: string, name: string, state = 'installed') => ({ id, name, state })
/**
 * 82 used is what the panel must show as "18% left".
 */
const weekly = { name: 'weekly', used_percent: 82, resets_at: null }

/**
 * Kimi is missing but has a quota, and Codex is installed but has none: the first must not appear,
 * the second must appear without windows. The bucket 'own' has a cost but no priced turn, so its 9
 * dollars must not reach the total. The window without a name must give no row.
 */
const answers: Record<string, unknown> = {
  'GET /v1/usage': {
    buckets: [
      { key: 'anthropic', name: 'Anthropic', cost_usd: 0.25, priced_turns: 3, unpriced_turns: 1, turns: 4 },
      { key: 'own', cost_usd: 9, priced_turns: 0, unpriced_turns: 1, turns: 1 },
    ],
  },
  'GET /v1/agents/external': {
    agents: [agent('claude', 'Claude Code'), agent('codex', 'Codex'), agent('kimi', 'Kimi', 'missing')],
  },
  'GET /v1/agents/external/quota': {
    agents: ['claude', 'kimi'].map((id) => ({
      id,
      quota: { status: 'known', windows: [weekly, { used_percent: 1 }] },
    })),
  },
}

test('shows what was spent and what agents may still do, and asks again only when told to', async () => {
  const world = createWorld()
  world.answer = (line) => {
    // The table knows only method and path, so the query is cut off before looking up.
    const body = answers[line.split('?')[0]!]
    return body ? ok(body) : undefined
  }
  showInWindow(<UsageTrigger />, { world })
  const asked = () => world.fake.asked('/v1/usage').length
  // Nothing has been clicked yet: the trigger alone asks ahead of the panel.
  await expect.poll(asked).toBe(1)

  await page.getByRole('button', { name: 'View usage' }).click()
  const panel = page.getByRole('dialog', { name: 'Usage' })
  await expect.element(panel.getByText('Weekly limit')).toBeVisible()
  const rows = [...panel.element().querySelectorAll('li, p, [data-usage-total]')].map(({ textContent }) => textContent)
  // The total is Anthropic's 0.25 alone, and it is marked as partial because both buckets have a
  // turn without a price.
  expect(rows).toEqual([
    '$0.25 · some turns not priced',
    'Anthropic4 turns · 1 not priced$0.25',
    'own1 turnNot priced',
    'Weekly limit18% left',
    'Codex · Usage reported per session',
  ])
  // Opening the panel used the answer that was already there.
  expect(asked()).toBe(1)

  // Each period is kept under its own key, so one that hasn't been shown yet has to be asked for.
  await panel.getByRole('button', { name: 'Today' }).click()
  await expect.poll(asked).toBe(2)
  // Two presses follow, yet the count may rise by one only.
  await panel.getByRole('button', { name: 'This month' }).click()
  await panel.getByRole('button', { name: 'Refresh' }).click()
  await expect.poll(asked).toBe(3)
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).not.toBeInTheDocument()
  await expect.element(page.getByRole('button', { name: 'View usage' })).toHaveFocus()
})

test('the command opens the panel where one can, else on the page of models once that is there', async () => {
  const openSettings = vi.fn()
  // The command reads nothing but openSettings from its context, so the rest can be left out.
  const context = { s: { openSettings } } as unknown as CommandContext
  const { show } = showInWindow(null)
  // Not awaited yet: without a trigger on the page the command opens the settings and then looks
  // again every 100 ms, up to 30 times. The trigger has to be shown during that wait.
  const running = findAction('usage.view')!.run!(context, { kind: 'app' })
  // This can be checked at once, since the command calls openSettings before its first pause.
  expect(openSettings.mock.calls).toEqual([['models']])
  show(
    <div role="dialog" aria-label="Settings">
      <UsageTrigger triggerLabel="Usage" side="bottom" />
    </div>,
  )
  await running
  await expect.element(page.getByRole('dialog', { name: 'Usage' })).toBeVisible()
})

test('keeps an answer for a minute, shares one that is under way, and keeps no failure', async () => {
  const clock = createTestClock()
  let works = false
  // While `works` is false everything is refused, so a load ends with `spent` null and no agents.
  const fake = createFakeHost((_, line) => (works && line.includes('/v1/usage') ? ok({ buckets: [] }) : refusal(503)))
  const store = createUsageStore(clock)
  const load = () => store.load(fake.host, 'key', 'month')
  const asked = () => fake.asked('/v1/usage').length
  vi.spyOn(console, 'warn').mockImplementation(() => {})

  // The first call marks the key as loading before it waits for anything, so the second returns
  // without a request.
  await Promise.all([load(), load()])
  expect([asked(), store.store.getState().get('key')?.usage]).toEqual([1, { spent: null, agents: [] }])
  works = true
  // The failure before left `spent` null, which never counts as fresh, so this asks again; the
  // next load finds a fresh answer and doesn't.
  await load()
  await load()
  expect(asked()).toBe(2)
  // It was hours ahead, and somebody puts it right.
  clock.set(clock.now() - 7_200_000)
  // An answer is fresh for less than 60,000 ms, so at exactly that age it is asked for again. The
  // age comes from elapsed time, which is why setting the clock back two hours doesn't prolong it.
  await clock.advance(60_000)
  await load()
  expect(asked()).toBe(3)
})

// Six days before 2 March is 24 February: the week reaches over the start of the month.
test.each([
  ['today', '2026-03-02'],
  ['week', '2026-02-24'],
  ['month', '2026-03-01'],
] as const)('%s begins at midnight of %s', (period, day) =>
  expect(usageSince(period, new Date('2026-03-02T23:59'))).toEqual(new Date(`${day}T00:00`)),
)

// In order: a spelling with an underscore, an alias, an unknown name that is trimmed before it is
// cut, and a name of which nothing is left.
test.each([
  ['5_hours', '5-hour limit'],
  ['7d', 'Weekly limit'],
  [` ${'x'.repeat(50)}`, 'x'.repeat(40)],
  ['\n', 'Limit'],
])('a limit that is called %j', (name, label) => expect(usageWindowLabel(name)).toBe(label))

// Minutes are rounded down: 30 seconds count as none and give "soon", and 59 minutes 59 seconds
// give 59m.
test.each([
  [null, null],
  ['soon', null],
  ['2026-03-02T10:00:30Z', 'Resets soon'],
  ['2026-03-02T10:59:59Z', 'Resets in 59m'],
  ['2026-03-02T12:05:00Z', 'Resets in 2h 5m'],
  ['2026-03-03T12:05:00Z', 'Resets in 1d 2h'],
])('at ten, what resets at %s', (at, text) => expect(usageResetText(at, Date.parse('2026-03-02T10:00:00Z'))).toBe(text))

test('a limit warns from a quarter on, and again from a tenth', () =>
  expect([25, 24, 10, 9].map(usageTone)).toEqual(['live', 'attention', 'attention', 'danger']))

test('the menu of efforts stays open, so that one can try another', async () => {
  const onChange = vi.fn()
  const pill = (shown: 'auto' | 'high') => <EffortPill {...{ shown, onChange }} options={['auto', 'low', 'high']} />
  const { show } = showInWindow(pill('auto'))
  await page.getByRole('button', { name: 'Thinking: Auto' }).click()
  await page.getByRole('menuitemradio', { name: 'High' }).click()
  expect(onChange.mock.calls).toEqual([['high']])
  // The pill shows what it is given, so the new value is rendered by hand. Finding the item
  // without another click proves that the menu is still open.
  show(pill('high'))
  await expect.element(page.getByRole('menuitemradio', { name: 'High' })).toBeChecked()
})
