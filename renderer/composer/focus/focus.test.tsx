/*
 * Checks in a real browser where the keyboard focus goes when composers come, go or change, how
 * far toasts are lifted, and what the composer shows of the Vuzez and of past calls. The first
 * cases drive createFocusReturn directly with a bare page and a test clock, so its time limits can
 * be stepped through. The later ones draw a whole composer or view and look at the document. What
 * depends on observers or stored records is polled, since it arrives after the action that causes
 * it.
 */
import { describe, expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createTestClock } from '#core/clock.ts'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { all, one, showComposer } from '#renderer/composer/box/testing/composer.tsx'
import { showView } from '#renderer/composer/view/testing/view.tsx'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { RoutinesOverlay } from '#renderer/shell/stores/routines.ts'
import { recordVoiceSegment } from '#renderer/shell/voice/history.ts'
import { createFocusReturn } from './focusReturn.ts'

describe('the focus', () => {
  // A new focus return starts with an open soft request, which is closed here so that each case
  // begins with none. Calling mount stands for a composer that appears: its textarea claims the
  // focus until the test ends.
  function setUp() {
    const place = document.body.appendChild(document.createElement('div'))
    place.innerHTML = '<button></button><input><div data-composer><textarea></textarea></div>'
    onTestFinished(() => place.remove())
    const clock = createTestClock()
    const focus = createFocusReturn(clock)
    focus.closeFocusRequest()
    const mount = () => onTestFinished(focus.claimFocus(place.querySelector('textarea')!))
    return { ...focus, clock, place, mount, holder: () => document.activeElement?.localName }
  }

  it.each([
    ['requestComposerFocus', 'button', 'textarea'],
    ['requestComposerFocus', 'input', 'input'],
    ['passFocusOn', 'button', 'button'],
    ['passFocusOn', null, 'textarea'],
  ] as const)('after %s, from %s, is in the %s', (ask, from, expected) => {
    // A forced request takes the focus from a button but not from an input, where the person may
    // be typing. passFocusOn without an open request asks softly, so a button keeps the focus;
    // with null nothing is focused and the textarea gets it.
    const focus = setUp()
    if (from) focus.place.querySelector(from)!.focus()
    focus[ask]()
    focus.mount()
    expect(focus.holder()).toBe(expected)
  })

  it('still leaves the pressed row when the old composer goes after the request', () => {
    const { requestComposerFocus, passFocusOn, place, mount, holder } = setUp()
    requestComposerFocus()
    // This replaces the request but keeps its forced part, as the first one is still open. A soft
    // request would leave the focus on the button.
    passFocusOn()
    place.querySelector('button')!.focus()
    mount()
    expect(holder()).toBe('textarea')
  })

  it.each([
    [4900, 'textarea'],
    [5100, 'body'],
  ])('waits for a dialog that stays %i ms', async (ms, expected) => {
    // A request is open for 5000 ms and tried again every 50 ms. With 4900, the dialog goes and
    // the try at 4950 succeeds; with 5100, the try at 5000 has already closed the request, so
    // nothing moves afterwards.
    const { requestComposerFocus, place, mount, clock, holder } = setUp()
    const dialog = place.appendChild(Object.assign(document.createElement('div'), { role: 'dialog' }))
    requestComposerFocus()
    mount()
    await clock.advance(ms)
    expect(holder()).toBe('body')
    dialog.remove()
    await clock.advance(50)
    expect(holder()).toBe(expected)
  })

  it('goes with the person from one draft to the next', async () => {
    const { type, redraw, field } = showComposer()
    await type('a')
    redraw({ draftKey: crypto.randomUUID() })
    expect([document.activeElement, field().value]).toEqual([field(), ''])
  })

  it('comes to the end of the draft that was left there', async () => {
    const { type, show, redraw, field } = showComposer()
    await type('Please fix the')
    show(null)
    redraw({})
    expect(document.activeElement).toBe(field())
    // Typing goes in at the caret, so the joined text proves that the caret stood at the end.
    await userEvent.keyboard(' bug')
    expect(field().value).toBe('Please fix the bug')
  })

  it('returns from the stop button to the field when the turn is over', () => {
    const { redraw, field } = showComposer({ running: true, onStop() {} })
    one('[data-stop]')!.focus()
    redraw({ running: false })
    expect(document.activeElement).toBe(field())
  })
})

it('lifts toasts above a composer at the foot of the window, as it grows, and gives the place back', async () => {
  const lift = () => document.documentElement.style.getPropertyValue('--toast-bottom')
  const { type, show } = showComposer(
    {},
    { around: (it) => <div style={{ position: 'fixed', inset: 'auto 0 0' }}>{it}</div> },
  )
  // The composer touches the window's foot, so the lift is its height plus the gap of 12: a height
  // of 80 gives 92px.
  const isAbove = () => lift() === `${Math.ceil(one('[data-composer]')!.getBoundingClientRect().height + 12)}px`
  await expect.poll(isAbove).toBe(true)
  await type('a{Shift>}{Enter}{Enter}{/Shift}')
  await expect.poll(isAbove).toBe(true)
  const around = one('[data-composer]')!.parentElement!
  // Both conditions are needed for the lift to go: a covered center and a composer inside
  // something inert. The attribute is set first because the effect looks for it when the covered
  // state changes.
  around.inert = true
  RoutinesOverlay.setState({ open: true })
  await expect.poll(lift).toBe('')
  around.inert = false
  RoutinesOverlay.setState({ open: false })
  await expect.poll(isAbove).toBe(true)
  show(null)
  expect(lift()).toBe('')
})

it('lifts toasts above the footer of a conversation too, with the decision that waits there', async () => {
  const { start, askApproval, world } = await showView()
  start()
  askApproval('a', 'make')
  await world.settle()
  await expect.poll(() => one('main footer')?.textContent).toContain('make')
  const edge = () =>
    innerHeight - Number.parseInt(document.documentElement.style.getPropertyValue('--toast-bottom'), 10)
  // The lift is rounded up to whole pixels, so the gap can be a fraction over 12. In a window 800
  // high with the footer at 600.4, the lift is 212px, the edge 588 and the gap 12.4, which is
  // floored to 12.
  await expect.poll(() => Math.floor(one('main footer')!.getBoundingClientRect().top - edge())).toBe(12)
})

it('says what the Vuzez does only in its own conversation', async () => {
  const world = createWorld()
  for (const id of ['home', 'other']) world.thread(id)
  writePref('vuzez-home-2', 'home')
  const { open, redraw } = showComposer({ conversationId: 'home', running: true }, { world })
  await open('home')
  expect(one('[data-vuzez-activity-line]')?.textContent).toMatch(/\S/)
  redraw({ conversationId: 'other' })
  expect(one('[data-vuzez-activity-line]')).toBeNull()
})

it('lists calls, adds one to the draft once, and removes it', async () => {
  const composerKey = crypto.randomUUID()
  const { type, field } = showComposer({ draftKey: composerKey }, { host: { voiceCall: {} as HostApi['voiceCall'] } })
  // The same composerKey as the draft's ties the call to the composer that is shown.
  const call = { account: null, incarnation: null, workspace: '/work', threadId: null, composerKey, callId: 'c' }
  await recordVoiceSegment(call, { role: 'user', text: 'Hello', segment: 1 })
  await recordVoiceSegment(call, { role: 'assistant', text: 'Hi', segment: 2 })
  await expect.poll(() => all('[data-voice-segment]').length).toBe(2)
  await type('Notes')
  await userEvent.click(one('summary')!)
  await userEvent.click(one('[data-voice-handoff]')!)
  expect(field().value).toBe('Notes\n\nYou: Hello\nVuzez: Hi')
  expect(one('[data-voice-handoff]')).toBeDisabled()
  await page.getByRole('button', { name: 'Remove' }).click()
  // It was the only call, so the list is empty and the whole block goes.
  await expect.poll(() => one('[data-voice-history]')).toBeNull()
})
