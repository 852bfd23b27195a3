/*
 * Drives the repository pages in a real browser against a small pretend platform, and checks the
 * pure rules for limits and logins from tables. Each window test creates its own platform, hands
 * its answer function to the engine of the window, and then works by keys, clicks or reloads. The
 * platform keeps its state in plain fields that a test replaces between steps, and it records the
 * changes it is asked for. What is expected is therefore checked twice: in what the window shows
 * and in the requests that were sent.
 */
import axe from 'axe-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { NotifyApi, PageGlobals } from '#core/bridge/hostApi.ts'
import type { DesktopNotice } from '#core/records/application.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { reloadMaintainerTickets } from '#renderer/foundation/maintainer/client.ts'
import { getMaintainerState } from '#renderer/foundation/maintainer/state.ts'
import { showRoutines } from '#renderer/routines/testing/window.tsx'
import { findAction } from '#renderer/shell/actions/registry.ts'
import { openNoticePlace } from '#renderer/shell/notices/openNoticePlace.ts'
import { setRoutinesAsk } from '#renderer/shell/stores/routines.ts'
import { areLimitsValid, isNewLogin } from './words.ts'

/**
 * An exact name, since a looser match would also take longer names that contain it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const keys = (text: string) => userEvent.keyboard(text)

/**
 * Stands at its limit by default, 2 of 2 dollars spent. Whatever is passed as more comes last and
 * overrides these values.
 */
const ticket = (state: string, more = {}) => ({
  ...{ id: 't', title: 'Slow uploads', issue: 7, requestedBy: 'aya', state, spentUsd: 2, limitUsd: 2, revision: 4 },
  ...more,
})

/** A platform that looks after one repository. */
function createPlatform() {
  // Held in a variable because answer reads the fields afresh for each request. A test can so swap
  // tickets, the repository or refuses at any moment and the next answer follows.
  const platform = {
    repository: {
      ...{ id: 'r', repo: 'north/Tidepool', app: { installed: true }, enabled: true, allowed: ['jonas', 'aya'] },
      ...{ levels: { fix: 'act' }, limit: { perTicketUsd: 2, perDayUsd: 20 }, revision: 1, spentTodayUsd: 5 },
    },
    tickets: [ticket('needs_you')] as object[],
    changes: [] as string[],
    refuses: false,
    answer({ method, path, body, ifMatch }: RequestEnvelope) {
      const { repository, tickets, changes } = platform
      // Comes before the general GET below, which would otherwise answer a request for tickets
      // with the list of repositories.
      if (path.endsWith('/tickets')) return ok({ tickets, wouldHaveDone: [] })
      // Undefined means that this platform has no answer to the path.
      if (!path.startsWith('/api/maintainer/')) return undefined
      if (method === 'GET') return ok({ repositories: [repository] })
      // The prefix /api/maintainer/ is 16 characters long, so what is left reads like
      // tickets/t/allowance. The revision from ifMatch follows, then the body. It is noted before
      // the refusal below, so refused changes are in the list too.
      changes.push(`${method} ${path.slice(16)} ${ifMatch} ${JSON.stringify(body)}`)
      if (platform.refuses) return refusal(409, 'stale_revision', 'stale revision')
      // A ticket's own requests change nothing here; the test puts the new ticket in place itself.
      if (path.includes('/tickets/')) return ok()
      // The body of a limit request is the limit alone and has to be wrapped before it is merged.
      // Other bodies are already parts of a repository. The merge is shallow: a list or object
      // that is sent replaces the old one whole.
      const change = path.endsWith('/limit') ? { limit: body } : (body as object)
      // Each accepted change raises the revision by one, so the next request shows whether the
      // window took over the answer.
      platform.repository = { ...repository, ...change, revision: repository.revision + 1 }
      return ok({ repository: platform.repository })
    },
  }
  return platform
}

const showMaintainer = (platform: ReturnType<typeof createPlatform>) =>
  showRoutines((engine) => (engine.platform = platform.answer), { replay: true })

test('by keyboard one gets from the suggestion to a repository, lets a ticket go on, and changes what it may cost', async () => {
  const platform = createPlatform()
  showMaintainer(platform)
  await button('Start: Watch a repository').click()
  await expect.poll(() => document.activeElement?.textContent).toContain('north/Tidepool')
  await keys('{Enter}')
  await expect.element(page.getByRole('heading', { name: 'north/Tidepool' })).toHaveFocus()
  await expect.element(page.getByText('#7 · Asked by aya · $2.00 of $2.00')).toBeVisible()

  const more = button('Allow $2.00 more')
  await expect.element(more).toBeVisible()
  more.element().focus()
  // Put in place before Enter is pressed, so that whatever the window reads after the allowance
  // already finds the ticket running.
  platform.tickets = [ticket('running', { revision: 5 })]
  await keys('{Enter}')
  await expect.element(page.getByText('Slow uploads can continue')).toBeVisible()
  await expect.element(button('Stop')).toBeVisible()

  button('Change limit').element().focus()
  await keys('{Enter}')
  const perTicket = page.getByRole('spinbutton', { name: 'Per ticket' })
  await expect.element(perTicket).toHaveFocus()
  // 30 a ticket is within its own range but above the 20 a day, so the form may not be saved. 3.5
  // passes both.
  await perTicket.fill('30')
  await expect.element(button('Save limit')).toBeDisabled()
  await perTicket.fill('3.5')
  await keys('{Enter}')
  await expect.element(page.getByText('Up to $3.50 per ticket and $20.00 per day.')).toBeVisible()
  // Each request carries the revision of what it changes: 4 is the ticket's, 1 the repository's.
  // The 2 dollars added are the limit per ticket, not what was spent.
  expect(platform.changes).toEqual([
    'POST tickets/t/allowance 4 {"addUsd":2}',
    'PUT repositories/r/limit 1 {"perTicketUsd":3.5,"perDayUsd":20}',
  ])
  // The form must be gone first, or Escape could still go to it and not lead back to the list.
  await expect.element(perTicket).not.toBeInTheDocument()
  await keys('{Escape}')
  await expect.element(page.getByRole('heading', { name: 'Automations' })).toHaveFocus()
})

test('quick changes are made one to the other, and one that came too late says so', async () => {
  const platform = createPlatform()
  platform.repository.allowed = ['jonas', 'aya', 'mara']
  showMaintainer(platform)
  await page.getByText('north/Tidepool').click()
  // Looks the button up at once and clicks it in the DOM without waiting, unlike a click through
  // the locator. That is what lets the two removals below follow each other immediately.
  const remove = (name: string) => button(`Remove ${name}`).element() as HTMLElement
  await expect.element(button('Remove aya')).toBeVisible()
  remove('aya').click()
  remove('mara').click()
  await expect.element(button('Remove mara')).not.toBeInTheDocument()
  // The second removal has to build on the result of the first. Had both started from the three
  // logins shown, the one removed first would be back.
  expect(platform.repository.allowed).toEqual(['jonas'])
  expect(document.querySelector('[data-login="jonas"] button')).toHaveProperty('disabled', true)

  platform.refuses = true
  // The platform moves on to revision 9 behind the window's back, which got no further than 3: it
  // began at 1 and made two removals. The new name shows whether the window read the repository
  // again after the refusal.
  platform.repository = { ...platform.repository, repo: 'north/renamed', revision: 9 }
  await page.getByRole('switch', { name: 'Maintenance' }).click()
  await expect.element(page.getByText('This changed elsewhere. Try again.')).toBeVisible()
  await expect.element(page.getByRole('heading', { name: 'north/renamed' })).toBeVisible()
  platform.refuses = false
  await page.getByRole('switch', { name: 'Maintenance' }).click()
  await expect.element(page.getByText('takes requests from the people below')).toBeVisible()
  // Only the last entry is looked at, because the refused attempt was recorded as well. It carries
  // 9, so the second try used the revision that was read again.
  expect(platform.changes.at(-1)).toBe('PATCH repositories/r 9 {"enabled":false}')
  // Its ticket still waits, and nobody can answer that now.
  await button('Automations').click()
  await expect.element(page.getByText('north/renamed')).toBeVisible()
  await expect.element(page.getByText('Needs you')).not.toBeInTheDocument()
  // A notice of its leads there, also from a form.
  setRoutinesAsk({ kind: 'new' })
  await expect.element(page.getByRole('textbox', { name: 'Instructions' })).toBeVisible()
  // Called while the form for a new automation is open, to show that a form doesn't hold the
  // person back.
  openNoticePlace('repository:r', () => {})
  await expect.element(page.getByRole('heading', { name: 'north/renamed' })).toHaveFocus()

  const { violations } = await axe.run(document.body, { resultTypes: ['violations'] })
  // Lesser findings are let through; only serious and critical ones fail the test.
  expect(violations.filter(({ impact }) => impact === 'serious' || impact === 'critical')).toEqual([])
})

test('a ticket that needs the person, or is done, is told once each time; an old one isn’t', async () => {
  // Notices are collected here instead of reaching the desktop. The notify function answers true,
  // since push returns the new length, which is above 0.
  const told: DesktopNotice[] = []
  const globals = globalThis as Partial<PageGlobals>
  const over = vi.fn(async () => {})
  globals.ridavuzNotify = {
    ...{ notify: async (notice: DesktopNotice) => told.push(notice) > 0, over, onOpen: () => () => {} },
    ...{ setBadge: async () => {}, setActiveThread: async () => {} },
  } satisfies NotifyApi
  // Runs after a failure too, so the pretend notices don't leak into the next test.
  onTestFinished(() => {
    delete globals.ridavuzNotify
  })
  const platform = createPlatform()
  // Already ready when the window opens: this is the old ticket about which nothing may be told.
  platform.tickets = [ticket('ready')]
  const { world } = showMaintainer(platform)
  const stands = () => getMaintainerState().work['r']?.tickets[0]
  await expect.poll(() => getMaintainerState().available).toBe(true)
  // The position in the list serves as the revision, so the two needs_you states are revisions 2
  // and 4, and these numbers come back in the notice keys below.
  for (const [at, state] of ['ready', 'running', 'needs_you', 'running', 'needs_you', 'ready'].entries()) {
    platform.tickets = [ticket(state, { revision: at })]
    await reloadMaintainerTickets(world.host as never, 'r')
    // Waits until the store holds this revision before the next one is set. Otherwise states could
    // be passed over and a notice with them.
    await expect.poll(stands).toMatchObject({ revision: at })
  }
  await expect
    .poll(() => told.map(({ key, place }) => `${key} ${place}`))
    .toEqual(['ticket:t:needs_you:2 repository:r', 'ticket:t:needs_you:4 repository:r'])
  // Each notice is withdrawn under its own key once the ticket no longer needs the person: the
  // first at revision 3, the second at revision 5.
  expect(over.mock.calls).toEqual([['ticket:t:needs_you:2'], ['ticket:t:needs_you:4']])
})

test('a repository can be opened only where it is looked after', async () => {
  showMaintainer(createPlatform())
  // The action's condition depends on the repositories that have been read, so the list must have
  // arrived before it is asked.
  await expect.element(page.getByText('north/Tidepool')).toBeVisible()
  const open = findAction('repository.open')!
  // The id given here is not the platform's r, so the match can only come from the name, and the
  // first case shows that upper and lower case don't matter.
  const canOpen = (name: string) => open.when!({} as never, { kind: 'repository', id: '1', name })
  expect(['North/tidepool', 'north/other'].map(canOpen)).toEqual([true, false])
})

// In turn: a day limit below its minimum of 1, a ticket that may cost more than the day, both
// upper bounds, which still count as valid, and a number that isn't one, for which every
// comparison is false.
test.each([
  [0.5, 0.5, false],
  [10, 5, false],
  [50, 500, true],
  [Number.NaN, 20, false],
])('%d dollars a ticket and %d a day: %s', (perTicket, day, valid) =>
  expect(areLimitsValid(perTicket, day)).toBe(valid),
)

// The first fails because the same account is there in lower case, the second for its leading
// hyphen, the third for the blank. A hyphen and a digit further on are fine.
test.each([
  ['Jonas', false],
  ['-jonas', false],
  ['jo nas', false],
  ['mara-2', true],
])('%s can be added: %s', (login, can) => expect(isNewLogin(login, ['jonas'])).toBe(can))
