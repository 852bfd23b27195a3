/*
 * Tests what `buildSessionRowView` makes of a row's looks. Each case lays a few differences over
 * one plain row, and `draw` renders the body and returns the view with the text and status found
 * in the page. The cases fix the ranking of the statuses, a description that stays complete when
 * the row shows less, and the title taken from an agent.
 */
import { expect, it } from 'vitest'
import { rowStateOf } from '#renderer/foundation/state/summaries/rowState.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { buildSessionRowView, type RowLooks } from './rowView.tsx'

/**
 * A fixed time, so that ages don't depend on when the tests run. The plain row was updated 300,000
 * ms earlier, which gives the `5m` and `5 minutes ago` expected below.
 */
const now = Date.UTC(2026, 0, 1, 12)
const plain: RowLooks = {
  ...{ title: 'Title', local: true, archived: false, failed: false, acknowledged: false, unreachable: false },
  ...{ unread: 0, modelLabel: null, place: null, branch: null, prNumber: null, dated: true, now },
  updatedAt: new Date(now - 300_000).toISOString(),
  seat: { kind: 'native', key: 'native' },
  display: { folder: true, time: true, branch: true, model: true },
  density: 'comfortable',
}

/**
 * The status is read from the drawn attribute. A row without one has no attribute, and so gives
 * `undefined` where the builder has `null`.
 */
function draw(looks: Partial<RowLooks>, runsCommand = false) {
  const view = buildSessionRowView({ ...plain, ...looks }, runsCommand)
  const { element } = showInWindow(view.body)
  return {
    ...view,
    text: element.textContent,
    status: element.querySelector<HTMLElement>('[data-status]')?.dataset.status,
  }
}

it.each<[Partial<RowLooks>, boolean, string | undefined]>([
  [{ state: rowStateOf('running'), unread: 1 }, false, 'live'],
  [{ state: rowStateOf('running'), acknowledged: true }, false, undefined],
  [{ state: rowStateOf('stopping') }, true, 'terminal'],
  [{ state: rowStateOf('needs_you') }, true, 'marked'],
  [{ failed: true, unread: 1 }, true, 'failed'],
  [{ unread: 1 }, false, 'fresh'],
  [{ unread: 1, cutShort: true }, false, undefined],
  [{ state: rowStateOf('ready') }, false, 'fresh'],
  [{ state: rowStateOf('ready'), unread: 1, inView: true }, false, undefined],
  [{ state: rowStateOf('needs_you'), failed: true, archived: true }, true, undefined],
])('shows one status for %j, command running: %s', (looks, runsCommand, status) => {
  expect(draw(looks, runsCommand).status).toBe(status)
})

it.each<[Partial<RowLooks>, string]>([
  [{}, 'Title5mTernpier · fix#1234'],
  [{ density: 'focused' }, 'Title'],
  [{ archived: true, dated: false }, 'Title'],
])('describes all of a row with %j, whatever it shows', (looks, text) => {
  // All four facts are set for every case, so a missing one in the text is down to the density or
  // the archive and not to the data. The texts run together because only the place and the branch
  // have a separator between them.
  const view = draw({ modelLabel: 'Tern', place: 'pier', branch: 'fix', prNumber: 1234, ...looks })
  expect(view.text).toBe(text)
  expect(view.description).toMatch(/^Tern · pier · .*fix · #1234 · 5 minutes ago$/)
})

it('names a conversation without a title after its agent, once', () => {
  // With neither title nor model, the agent's name stands in for both. The model then equals the
  // title and is left out, so there is no second line and the row is quiet.
  const { text, quiet } = draw({ title: '', seat: { kind: 'acp', key: 'acp:o', id: 'o', name: 'Otter' } })
  expect([text, quiet]).toEqual(['Otter5m', true])
})
