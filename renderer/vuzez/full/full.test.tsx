/*
 * Tests in a real browser where the focus and Escape go while the full view is open. Each one
 * mounts the Center through showCenter, opens the view over an approval or a page, and then checks
 * the focused element or the view's state. The filled slot and the view's store outlive a test, so
 * showCenter has the overlays closed after each.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { field, one, showView } from '#renderer/composer/view/testing/view.tsx'
import '#renderer/composer/view/register.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { Center } from '#renderer/shell/frame/Center.tsx'
import { CustomizeSlot } from '#renderer/shell/slots.ts'
import { closeOverlays } from '#renderer/shell/stores/center.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { toggleVuzezFullView, vuzezViewState } from '#renderer/shell/stores/vuzezView.ts'
import './register.ts'

// A page with a button and no composer, for the test that has to come back to where it was.
fill(CustomizeSlot, () => (
  <main>
    <button type="button">New plugin</button>
  </main>
))

const fullView = page.getByRole('region', { name: 'Full view' })
const focused = () => document.activeElement

/**
 * The cleanup is registered before the Center is shown, so it also runs when a later expectation
 * fails.
 */
async function showCenter() {
  const view = await showView()
  onTestFinished(closeOverlays)
  view.show(
    <div style={{ height: '100vh' }}>
      <Center />
    </div>,
  )
  await expect.poll(field).not.toBeNull()
  return view
}

// The height matters: one test expects the view's bottom edge at exactly 700.
beforeEach(() => page.viewport(1000, 700))

test('nobody gets by keys to what it covers, such as a question whose answer is an Enter', async () => {
  const { askApproval, start, world } = await showCenter()
  start()
  askApproval('a', 'rm -r /')
  await world.settle()
  const deny = page.getByRole('button', { name: /^Deny/ })
  await expect.element(deny).toBeVisible()
  ;(deny.element() as HTMLElement).focus()
  // Opened while Deny has the focus, which the view must take away and give to the composer.
  toggleVuzezFullView()
  await expect.element(fullView).toBeVisible()
  await expect.poll(focused).toBe(field())
  // Shift+Tab goes backwards from the composer, towards what the view covers.
  for (let stop = 0; stop < 3; stop++) {
    await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
    // Fails on a stop inside main but outside the composer; a stop outside main passes.
    expect(focused()?.closest('main') && !focused()?.closest('[data-composer]')).toBeFalsy()
  }
  await userEvent.keyboard('{Escape}')
  await expect.element(fullView).not.toBeInTheDocument()
  await expect.element(deny).toBeVisible()
})

test('whoever is on a need that is answered elsewhere stays in the view, and sends no draft', async () => {
  const { askApproval, say, start, world } = await showCenter()
  start()
  askApproval('a', 'rm -r /')
  await world.settle()
  toggleVuzezFullView()
  await expect.poll(() => one('[data-vuzez-need]')).not.toBeNull()
  one('[data-vuzez-need]')!.focus()
  // The decision comes as an event, not from the focused button. That button goes, and the browser
  // alone would leave the focus on nothing.
  say('approval.decided', { approval_id: 'a', decision: 'allow' })
  await expect.element(fullView.getByRole('button', { name: 'Close' })).toHaveFocus()
})

test('over a page without a composer it reaches the bottom, and leads back to where one was', async () => {
  await showCenter()
  openCustomize()
  const button = page.getByRole('button', { name: 'New plugin' })
  await expect.element(button).toBeVisible()
  ;(button.element() as HTMLElement).focus()
  toggleVuzezFullView()
  // With no composer below, no room is kept for one.
  await expect.poll(() => one('[data-vuzez-full]')?.getBoundingClientRect().bottom).toBe(700)
  await expect.element(fullView.getByRole('button', { name: 'Close' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(button).toHaveFocus()
})

test('Escape in the profile beside it is the profile’s', async () => {
  const { show } = await showCenter()
  toggleVuzezFullView()
  await expect.element(fullView).toBeVisible()
  show(
    <>
      <Center />
      <input data-vuzez-about="" />
    </>,
  )
  // The input stands for the profile: the view's key handler returns early when the focus is
  // within an element marked like this.
  one('[data-vuzez-about]')!.focus()
  await userEvent.keyboard('{Escape}')
  expect(vuzezViewState().full).toBe(true)
})
