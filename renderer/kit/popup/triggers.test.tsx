/*
 * Runs a bare tooltip-like popup in a real browser and checks when it opens for pointer and
 * keyboard. `show` renders two of them and a plain button; their callbacks write each change into
 * `changes` and the time of opening into `openedAt`, from which `restedFor` tells how long the
 * pointer had waited. These records and the root are shared by the tests, so `beforeEach` empties
 * the lists and makes a new root. The tests then move the real pointer or press keys and compare
 * the list.
 */
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import type { ChangeDetails } from '#renderer/kit/core/types.ts'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { initialPopupState } from './popupState.ts'
import { TOOLTIP_POPUP_PRESET } from './presets.ts'
import { popupContentSlot, popupTriggerSlot } from './slots.ts'
import type { PopupApi, PopupOptions } from './types.ts'
import { wirePopup } from './wirePopup.ts'

/**
 * Filled as the popups are made, so that `isInstant` can find the open one and ask its group.
 */
const apis: PopupApi[] = []

/** The plainest popup that opens for pointer and focus, as tooltips do. */
const hint = definePrimitive({
  name: 'hint',
  options: { delay: 'number', disabled: 'boolean', onOpenChange: 'callback' },
  state: (options: PopupOptions) => initialPopupState(options),
  api(ctx) {
    const api = wirePopup(ctx, { preset: TOOLTIP_POPUP_PRESET })
    apis.push(api)
    return api
  },
  slots: (slot) => ({ trigger: popupTriggerSlot(slot), content: popupContentSlot(slot) }),
})
const Hint = createParts(hint, { trigger: 'button', content: 'div' })

let root: Root
/**
 * One entry for each change: name, new state and reason, as in "one true trigger-hover".
 */
const changes: string[] = []
let enteredAt = 0
let openedAt = 0
/** How long the pointer had been there when the last one opened. */
const restedFor = () => openedAt - enteredAt

/**
 * A second call renders into the same root, so the popups stay and merely get new options.
 */
function show(options: PopupOptions = {}) {
  const view = (name: string) => (
    <Hint.Root
      {...options}
      onOpenChange={(open: boolean, { reason }: ChangeDetails) => {
        changes.push(`${name} ${open} ${reason}`)
        if (open) openedAt = performance.now()
      }}
    >
      <Hint.Trigger onPointerEnter={() => (enteredAt = performance.now())}>{name}</Hint.Trigger>
      <Hint.Content>About {name}</Hint.Content>
    </Hint.Root>
  )
  // Makes the render finish before `show` returns, so the tests can act at once.
  flushSync(() =>
    root.render(
      <>
        {view('one')}
        {view('two')}
        <button type="button">three</button>
      </>,
    ),
  )
}

const wait = (time: number) => new Promise((done) => setTimeout(done, time))
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * A spot inside the 800 by 600 viewport, away from the buttons near the top.
 */
const rest = () => userEvent.hover(document.documentElement, { position: { x: 700, y: 500 } })

beforeEach(async () => {
  await page.viewport(800, 600)
  document.body.innerHTML = '<main style="padding: 100px; display: flex; gap: 100px"></main>'
  root = createRoot(document.querySelector('main')!)
  await rest()
  // Gives the warmth of an earlier test time to pass; the first test relies on the same pause. The
  // lists are emptied afterwards, so late changes don't count.
  await wait(600)
  changes.length = 0
  apis.length = 0
})
afterEach(() => {
  // Unmounted while the elements are still on the page, so that the cleanups find them there.
  flushSync(() => root.unmount())
  document.body.replaceChildren()
})

/** Whether the one that is open came in the warmth of another. */
const isInstant = () => apis.find((api) => api.isOpen())!.internal.group!.instant()

it('opens for a resting pointer, and the next one at once', async () => {
  show()
  await button('one').hover()
  await vi.waitFor(() => expect(changes).toEqual(['one true trigger-hover']))
  expect(restedFor()).toBeGreaterThan(590)
  expect(isInstant()).toBe(false)
  await button('two').hover()
  // Three in all: one opened, then one closed and two opened. The order of the last two is left
  // open, hence the sorting.
  await vi.waitFor(() => expect(changes).toHaveLength(3))
  expect(changes.slice(1).toSorted()).toEqual(['one false trigger-hover', 'two true trigger-hover'])
  expect(restedFor()).toBeLessThan(400)
  expect(isInstant()).toBe(true)
  await rest()
  // After this pause the group has cooled, and the same button needs its full rest again.
  await wait(600)
  await button('one').hover()
  await vi.waitFor(() => expect(changes.at(-1)).toBe('one true trigger-hover'))
  expect(restedFor()).toBeGreaterThan(590)
})

it('opens at once for the keyboard, and only for it', async () => {
  show()
  await userEvent.keyboard('{Tab}')
  // Checked right after the key, without `waitFor`: focus from the keyboard has no delay to wait
  // for.
  expect(changes).toEqual(['one true trigger-focus'])
  await userEvent.keyboard('{Tab}')
  await expect.element(button('two')).toHaveFocus()
  expect(changes.slice(1)).toEqual(['one false focus-out', 'two true trigger-focus'])
  await userEvent.keyboard('{Escape}')
  expect(changes.at(-1)).toBe('two false escape-key')
  await expect.element(button('two')).toHaveFocus()
  changes.length = 0
  await userEvent.click(button('one'))
  // The click puts the pointer on the button as well, so changes from hovering may be in the list.
  // Only those that focus caused are ruled out.
  expect(changes.filter((change) => change.includes('focus'))).toEqual([])
})

it('opens for nobody when it is switched off while the pointer rests', async () => {
  // Held from before the hover, so the delay of 100 ms can't run out before the popup is switched
  // off. Once let go, the waiting timer must open nothing.
  const letGo = holdTimers()
  show({ delay: 100 })
  await button('one').hover()
  show({ delay: 100, disabled: true })
  // Tries the other way in as well: focus on a trigger must not open it while it is switched off.
  await userEvent.keyboard('{Tab}')
  letGo()
  expect(changes).toEqual([])
})
