/*
 * Tests the sums and percentages of usage, the probe for external agents and the hook that reloads
 * on focus. The first tests call pure functions with small tables of values. The probe runs
 * against a fake host and a fake clock, so a timeout needs no real waiting. The hook is rendered
 * in a small component whose loads the test finishes by hand, in the order it chooses.
 */
import { expect, test } from 'vitest'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { formatDollars } from '#renderer/foundation/texts/formats.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { probeExternalAgents } from './probeAgents.ts'
import { attributeUsage, cacheHitPercent, type UsageBucket } from './spending.ts'
import { useFocusReload } from './useFocusReload.ts'

/**
 * Each turn counts as priced, so a null cost with the default of one priced turn means a known
 * price whose sum is missing, while null with 0 means nothing was priced.
 */
const bucket = (key: string, costUsd: number | null, priced = 1): UsageBucket => ({
  ...{ key, name: key, costUsd, priced },
  ...{ unpriced: 0, turns: priced },
})

// In the third case both OPEN-AI and eu belong to the provider, so 1 + 2 gives 3 and the 4 of the
// other bucket stays out. In the fourth, the null of a bucket without priced turns doesn't spoil
// the sum of 2.
test.each([
  [[], 'none'],
  [[bucket('other', 1)], 'unattributed'],
  [[bucket('OPEN-AI', 1), bucket('eu', 2), bucket('other', 4)], 3],
  [[bucket('openai', null, 0), bucket('eu', 2)], 2],
  // Some of it is missing, so no sum is true.
  [[bucket('openai', null), bucket('eu', 2)], null],
])('of %j a provider has spent %s', (buckets, spent) => {
  const found = attributeUsage({ id: 'openai', model_provider_id: 'eu' }, 'Europe', { buckets })
  expect(found.kind === 'matched' ? found.usage.costUsd : found.kind).toBe(spent)
})

// 999 of 1000 is 99.9 percent, which is rounded down to 99; only a full hit may say 100.
test.each([
  [null, 0, null],
  [1000, 999, 99],
  [1000, 1000, 100],
])('of %s tokens %s came from the cache: %s percent', (input, cached, percent) =>
  expect(cacheHitPercent({ input, cached })).toBe(percent),
)

test('dollars are told to the cent', () =>
  expect([0.1234, 3].map((sum) => formatDollars(sum))).toEqual(['$0.12', '$3.00']))

test('an Engine can have no agents at all, or never say', async () => {
  const { host, clock, ...fake } = createFakeHost((_, line) => refusal(line ? 501 : 500))
  expect(await probeExternalAgents(host, '1.0.0')).toEqual({ kind: 'ready', value: { kind: 'unsupported' } })
  const silent = createFakeHost(() => new Promise(() => {}))
  // The probe races the silent host against this clock, so advancing it by the default limit of
  // 10,000 ms ends the wait.
  const probe = probeExternalAgents(silent.host, '1.0.0', { clock })
  await clock.advance(10_000)
  // The count belongs to the first host: with the version passed in, the probe sent only the one
  // request for the agents.
  expect([await probe, fake.sent.length]).toEqual([{ kind: 'failed' }, 1])

  const agents = [{ id: 'a' }, { id: 'b', state: 'installed' }, { id: 'gemini' }].map((one) => ({ name: 'A', ...one }))
  const { host: able } = createFakeHost(() => ok({ agents }))
  // The installed b moves ahead of a, and gemini is missing because it isn't listed for this
  // version. The lengths of the arrays must match too, so an extra agent would fail the test.
  expect(await probeExternalAgents(able, '1.0.0')).toMatchObject({ value: { agents: [{ id: 'b' }, { id: 'a' }] } })
})

/**
 * The resolver of each load, in the order the loads began, so the test can answer a later one
 * first.
 */
const waiting: ((value: string) => void)[] = []

function Shown() {
  const next = async () => ({ kind: 'ready', value: await new Promise<string>((say) => waiting.push(say)) })
  const { load } = useFocusReload(next, [])
  return 'value' in load ? load.value : load.kind
}

test('loads again with the focus, shows the newest, and keeps the last while it loads', async () => {
  const { element } = showInWindow(<Shown />)
  const shows = (text: string) => expect.poll(() => element.textContent).toBe(text)
  await shows('loading')
  dispatchEvent(new Event('focus'))
  // No waiting is needed here: the focus handler calls the loader synchronously, and the loader
  // adds its resolver before its first pause.
  expect(waiting).toHaveLength(2)
  waiting[1]!('new')
  await shows('new')
  // The first load answers after the second, so its value is out of date and must not replace the
  // newer one.
  waiting[0]!('old')
  // This starts a third load that is never answered, which shows that the last value stays while
  // loading.
  dispatchEvent(new Event('focus'))
  await shows('new')
})
