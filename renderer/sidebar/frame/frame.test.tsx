/*
 * Renders the whole sidebar in a browser and checks which places it offers, how the stored choice
 * is read and changed, and how signing in and out behaves. Most checks compare one string, made of
 * the navigation's marks in the order of the page. Filled slots last from test to test, so the
 * test with empty slots runs before the group that fills them.
 */
import { describe, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { setInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { CustomizeSlot, PlacesSlot, RoutinesSlot, SettingsSlot } from '#renderer/shell/slots.ts'
import { closePlace } from '#renderer/shell/stores/place.ts'
import { button, choose, showSidebar } from '#renderer/sidebar/testing/sidebar.tsx'

/**
 * Only rows inside the sidebar that carry a mark count, so the button of the menu isn't among
 * them. The new conversation comes first in each result.
 */
const navigation = () =>
  [...document.querySelectorAll<HTMLElement>('[data-sidebar] [data-nav]')].map((one) => one.dataset.nav).join(' ')

// This one has to come first: a slot that is filled stays so.
it('offers nothing that leads nowhere', async () => {
  await showSidebar({})
  expect(navigation()).toBe('new-session')
  expect(document.querySelector('[data-nav-more], [data-open-settings]')).toBeNull()
})

describe('with every place there', () => {
  function show(options = {}) {
    // The views draw nothing: for the navigation it matters only that the slots are filled.
    for (const view of [PlacesSlot, CustomizeSlot, RoutinesSlot, SettingsSlot]) fill<object>(view, () => null)
    return showSidebar(options)
  }

  // In turn: nothing stored gives the default; an empty list is a choice and beats the older one;
  // unknown and repeated ids drop out and the fixed order returns; text that can't be parsed falls
  // back to the older list.
  it.each([
    [null, null, ' projects plugins'],
    ['[]', '["work"]', ''],
    ['["work","nothing","pulls","work"]', null, ' pulls work'],
    ['{', '["work","projects"]', ' projects work'],
  ])('shows of %s and the older %s:%s', async (kept, older, shown) => {
    writePref('sidebar-items-v3', kept)
    writePref('sidebar-items-v2', older)
    await show()
    expect(navigation()).toBe(`new-session${shown}`)
  })

  it('shows the place that is open for as long as it is', async () => {
    await show()
    // Artifacts isn't among the defaults, so it is reached through the menu and has a row only
    // while it is open.
    await button('More').click()
    await choose('Artifacts')
    await expect.element(button('Artifacts')).toHaveAttribute('aria-current', 'page')
    closePlace()
    await expect.poll(navigation).toBe('new-session projects plugins')
  })

  it('is edited at once, within what the layout shows', async () => {
    // The choice stands only under the older key, so the first flip has to carry it over to the
    // newer one.
    writePref('sidebar-items-v2', '["work","pulls"]')
    setInterfaceLayout('knowledge')
    await show()
    await button('More').click()
    await choose('Edit sidebar')
    await page.getByRole('switch', { name: 'Projects' }).click()
    expect(navigation()).toBe('new-session projects work')
    // Pulls has no row and no switch in this layout, yet it stays in what is stored: a flip
    // changes one id and keeps the others.
    expect(readPref('sidebar-items-v3')).toBe('["projects","pulls","work"]')
    expect(document.querySelector('[data-sidebar-toggle="pulls"]')).toBeNull()
  })

  it('signs out, and in again after a sign-in has run out', async () => {
    const stays = hostState({}, 'mara')
    const account = { ...stays.account, message: 'Couldn’t sign out: no room.' }
    // The first call answers with the person still signed in and a message, the second with the
    // plain host state.
    const signOut = vi.fn(async () => hostState()).mockResolvedValueOnce({ ...stays, account })
    const host = { signOut, signIn: vi.fn(async () => stays) }
    const { tell } = await show({ state: stays, host })
    const toasts = () => pageToasts.toaster.toasts()
    const leave = async () => {
      await button('Account · mara').click()
      await choose('Sign out')
    }
    await leave()
    await expect.poll(() => toasts().map(({ title }) => title)).toEqual([account.message])
    // The first toast is put away so that the empty list further down proves that the second
    // sign-out raised none.
    for (const { id } of toasts()) pageToasts.close(id)
    await leave()
    await expect.poll(() => signOut.mock.calls.length).toBe(2)
    expect(toasts()).toEqual([])
    // No person is left, so settings now have the full row, next to the button for signing in
    // again.
    tell(hostState({ account: { signedIn: false, person: null, expired: true } }))
    // The pattern fits both "Meta+," and "Control+,", whatever the platform.
    await expect.element(button('Settings')).toHaveAttribute('aria-keyshortcuts', expect.stringMatching(/\+,$/))
    await button('Sign in again').click()
    expect(host.signIn).toHaveBeenCalledOnce()
  })
})
