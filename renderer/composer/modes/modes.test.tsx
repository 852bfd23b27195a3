/*
 * Follows a mode from the Engine's list to the request that begins a conversation. Most tests show
 * the home page with a chosen answer to 'GET /v1/modes', and `send` returns the body of the thread
 * request, whose agent_preset tells which mode was asked for. catalogOf is also tested by itself,
 * on a parsed list.
 */
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Modes } from '#core/engine/modes.ts'
import { showHome } from '#renderer/composer/home/testing/home.tsx'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { announceMode } from './announcements.ts'
import { catalogOf } from './catalog.ts'

const standard = { id: 'standard' }
const creator = { id: 'creator' }
const pill = () => page.getByRole('button', { name: /^Session type/ })

/**
 * Waits for the Engine to be ready, sends one message and insists on exactly one new thread.
 */
async function send(home: ReturnType<typeof showHome>) {
  await expect.poll(home.state).toBe('ready')
  await page.getByRole('textbox').fill('hello')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => home.sent('POST /v1/threads')).toHaveLength(1)
  return home.sent('POST /v1/threads')[0]
}

it('takes the first of a mode that is listed twice, and no default that is unavailable', () => {
  // The first 'creator' is unavailable and hides the later one, so the wanted default falls back
  // to the standard mode. Parsing must also turn a blank reason into null and 'yes' into true.
  const modes = [standard, { ...creator, available: false, reason: ' ' }, creator, { id: 'x', available: 'yes' }]
  expect(catalogOf(Modes.parse({ default: 'creator', modes }))).toMatchObject({
    default: 'standard',
    modes: [standard, { available: false, reason: null }, { id: 'x', name: '', available: true }],
  })
})

// A single standard mode offers no choice but is still named to the Engine. A list without it and
// a 404 both end in the fallback, whose source 'none' keeps agent_preset out.
it.each([
  [ok({ modes: [standard] }), 'standard'],
  [ok({ modes: [creator] }), undefined],
  [refusal(404), undefined],
])('shows no menu without a choice, and names a mode only to an Engine that has them (%#)', async (modes, preset) => {
  const home = showHome({ answer: (line) => (line === 'GET /v1/modes' ? modes : undefined) })
  await expect.poll(home.state).toBe('ready')
  expect(pill().query()).toBeNull()
  expect((await send(home))?.agent_preset).toBe(preset)
})

it('begins in the mode that was chosen in the guide, and says why the Engine refuses it', async () => {
  const home = showHome({
    answer(line) {
      if (line === 'GET /v1/modes') return ok({ modes: [standard, creator] })
      return line === 'POST /v1/threads' ? refusal(422, 'mode_unavailable') : undefined
    },
  })
  await pill().click()
  await page.getByRole('menuitem', { name: translate('mode.guide.open') }).click()
  // The guide is loaded on demand, so this waits until its close button has the focus.
  await expect.poll(() => document.activeElement?.textContent).toBe(translate('action.close'))
  await page.getByRole('button', { name: /^Plugin builder/ }).click()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  expect((await send(home))?.agent_preset).toBe('creator')
  await expect.poll(home.problem).toContain(translate('mode.refused.unavailable'))
})

it('takes a mode that was announced before it showed, for as long as that is available', async () => {
  // Read anew for each answer, so changing it later changes the next reading of the list.
  let more = {}
  announceMode('creator')
  showHome({
    answer: (line) => (line === 'GET /v1/modes' ? ok({ modes: [standard, { ...creator, ...more }] }) : undefined),
  })
  await expect.element(pill()).toHaveAttribute('data-mode', 'creator')
  more = { available: false, reason: 'Creator mode is not ready: loading' }
  // An announcement also has the list read again. Creator is now chosen but unavailable, so the
  // default takes its place.
  announceMode('creator')
  await expect.element(pill()).toHaveAttribute('data-mode', 'standard')
  await pill().click()
  await expect
    .element(page.getByRole('menuitemradio', { name: /isn’t ready yet/ }))
    .toHaveAttribute('aria-disabled', 'true')
})
