/*
 * Runs the toasts in a real browser, with real pointer, keys and focus, and looks at what stands
 * on the page. The first group renders a bare region with its own toaster, once with transitions
 * and once without; the second goes through the provider and a manager, as pages do. Each test
 * gets a new root and a new toaster, and the helpers read the page anew at every call, so most
 * expectations are polled until the toasts have come or gone.
 */
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { Dialog, DialogContent } from '#renderer/kit/dialog/dialogParts.tsx'
import { createToaster, type Toaster } from './toaster.ts'
import { createToastManager, type ToastManager } from './toastManager.ts'
import { Toast, ToastAction, ToastRegion, type ToastRegionProps, ToastTitle } from './toastParts.tsx'
import { ToastProvider } from './ToastProvider.tsx'
import { showUndoToast } from './undoToast.ts'

let root: Root
let toaster: Toaster

/**
 * `flushSync` has the tree on the page before the next line runs. In development `StrictMode` also
 * sets effects up, tears them down and sets them up again, so the region has to survive that.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))
const wait = (time: number) => new Promise((done) => setTimeout(done, time))
const region = () => document.querySelector<HTMLElement>('[data-slot="toast-region"]')!
/**
 * Toasts on their way out still stand in the document but are left out here. The order is that of
 * the page, newest first.
 */
const toasts = () => [...document.querySelectorAll('[data-slot="toast"]:not([data-ending-style])')]
const titles = () => toasts().map((el) => el.textContent)
const button = (name: string) => page.getByRole('button', { name })
const spoken = (role: 'status' | 'alert') =>
  document.querySelector(`[data-ui-sdk-announcer][role="${role}"]`)?.textContent
/**
 * The field gives the focus a place outside the toasts to come from and to go back to.
 */
const showRegion = (props: ToastRegionProps = {}) =>
  show(
    <>
      <input aria-label="Message" />
      <ToastRegion toaster={toaster} {...props} />
    </>,
  )

// Without a transition no `transitionend` comes, so leaving toasts must be removed in both cases.
describe.each([
  ['with animations', '60ms'],
  ['without animations', '0ms'],
])('toasts %s', (_, duration) => {
  beforeEach(async () => {
    await page.viewport(900, 600)
    document.body.innerHTML = `<style>
      li { transition: opacity ${duration} }
      li:is([data-starting-style], [data-ending-style]) { opacity: 0 }
    </style><main></main>`
    root = createRoot(document.querySelector('main')!)
    // A minute is longer than any test here, so a toast goes by itself only where a test gives it
    // a shorter time.
    toaster = createToaster({ duration: 60_000 })
    // The pointer stays where the last test left it. Over a toast it would hold the countdowns, so
    // it is parked in the corner first.
    await userEvent.hover(document.documentElement, { position: { x: 5, y: 5 } })
  })
  afterEach(() => {
    // Unmounting comes before the body is emptied, so that React still finds the nodes it has to
    // remove.
    flushSync(() => root.unmount())
    document.body.replaceChildren()
  })

  it('the newest three show; the fourth comes back when there is room', async () => {
    showRegion()
    // An empty region has neither role nor name; it becomes a landmark only once there are toasts
    // in it.
    expect([region().getAttribute('role'), region().getAttribute('aria-label')]).toEqual([null, null])
    for (const title of ['One', 'Two', 'Three', 'Four']) toaster(title, { id: title })
    await vi.waitFor(() => expect(titles()).toEqual(['Four', 'Three', 'Two']))
    await expect.element(page.getByRole('region', { name: 'Notifications' })).toBeVisible()
    // Counts the leaving ones too, unlike `titles`: 'One' has to be gone from the document
    // altogether, not just fading.
    await vi.waitFor(() => expect(document.querySelectorAll('[data-slot="toast"]')).toHaveLength(3))
    toaster.dismiss('Three')
    await vi.waitFor(() => expect(titles()).toEqual(['Four', 'Two', 'One']))
  })

  it('those that come together are read together, what matters most first', async () => {
    showRegion()
    toaster('One')
    toaster({ title: 'Two', description: 'And why' })
    toaster.error('Three')
    // The error goes to the alert, the other two share one status message, in the order in which
    // they were added and with title and description joined by a full stop.
    await vi.waitFor(() => expect([spoken('alert'), spoken('status')]).toEqual(['Three', 'One. Two. And why']))
  })

  it('wait for the pointer, but not for a finger', async () => {
    showRegion()
    // This one never runs out, so there is something to hover while the others count.
    toaster('Stays', { duration: Number.POSITIVE_INFINITY })
    await vi.waitFor(() => expect(titles()).toEqual(['Stays']))
    await userEvent.hover(toasts()[0]!)
    toaster('One', { duration: 150 })
    // Far more than the 150 ms of 'One', which is still there only because the pointer holds it.
    await wait(400)
    expect(titles()).toEqual(['One', 'Stays'])
    await userEvent.hover(document.documentElement, { position: { x: 5, y: 5 } })
    await vi.waitFor(() => expect(titles()).toEqual(['Stays']))
    // A touch that enters is never followed by a leave here. If it held the countdowns, 'Two'
    // would stay for good.
    region().dispatchEvent(new PointerEvent('pointerenter', { pointerType: 'touch' }))
    toaster('Two', { duration: 150 })
    // Asks the toaster, not the page, as a new toast may not be drawn yet at the next line.
    const left = () => toaster.toasts().map(({ title }) => title)
    expect(left()).toContain('Two')
    await vi.waitFor(() => expect([left(), titles()]).toEqual([['Stays'], ['Stays']]))
  })

  it('go on counting when the one under the pointer, with the focus in it, is gone', async () => {
    showRegion()
    toaster('One', { cancel: { label: 'Close' } })
    // The click leaves both the pointer and the focus in the toast that it removes. If either hold
    // outlived the toast, the 50 ms of 'Two' would never run out.
    await userEvent.click(button('Close'))
    await vi.waitFor(() => expect(document.querySelector('[data-slot="toast"]')).toBe(null))
    await userEvent.hover(document.documentElement, { position: { x: 5, y: 5 } })
    toaster('Two', { duration: 50 })
    await vi.waitFor(() => expect(toaster.toasts()).toEqual([]))
  })

  it('F6 leads to them from anywhere and back again, and Escape closes one after the other', async () => {
    showRegion()
    await userEvent.click(page.getByLabelText('Message'))
    toaster('One')
    toaster({ title: 'Two', action: { label: 'Do it' } })
    await vi.waitFor(() => expect(titles()).toEqual(['TwoDo it', 'One']))
    // Notes for each key whether someone before it had already taken it. The first F6 is taken by
    // the toasts, the second is left for others although it also brings the focus back, hence true
    // and then false.
    const seen = vi.fn((event: KeyboardEvent) => event.defaultPrevented)
    addEventListener('keydown', seen)
    await userEvent.keyboard('{F6}')
    expect(document.activeElement).toBe(toasts()[0])
    // The second one goes on to whoever else knows it, from where the first one was pressed.
    await userEvent.keyboard('{F6}')
    removeEventListener('keydown', seen)
    await expect.element(page.getByLabelText('Message')).toHaveFocus()
    expect(seen.mock.results.map(({ value }) => value)).toEqual([true, false])

    // F6 lands on the toast 'Two' itself and Tab on its button. Of the next two Tabs the first
    // reaches 'One', the last stop, and the second leads back to the field instead of on through
    // the page.
    await userEvent.keyboard('{F6}{Tab}')
    await expect.element(button('Do it')).toHaveFocus()
    await userEvent.keyboard('{Tab}{Tab}')
    await expect.element(page.getByLabelText('Message')).toHaveFocus()
    await userEvent.keyboard('{F6}{Escape}')
    await vi.waitFor(() => expect(titles()).toEqual(['One']))
    // Closing the focused toast hands the focus to the one that is left; closing that one too
    // hands it back to the field.
    expect(document.activeElement).toBe(toasts()[0])
    await userEvent.keyboard('{Escape}')
    await expect.element(page.getByLabelText('Message')).toHaveFocus()
  })

  it('can be used while a dialog is open, and don’t close it', async () => {
    const done = vi.fn()
    show(
      <>
        <Dialog defaultOpen>
          <DialogContent>
            <input aria-label="Name" />
          </DialogContent>
        </Dialog>
        <ToastRegion toaster={toaster} />
      </>,
    )
    await expect.element(page.getByLabelText('Name')).toHaveFocus()
    toaster({ title: 'One', action: { label: 'Do it', onAction: done } })
    // This press lands outside the dialog, which would usually close it or be blocked by it.
    await button('Do it').click()
    expect(done).toHaveBeenCalledTimes(1)
    await expect.element(page.getByRole('dialog')).toBeVisible()
  })

  it('a button stays busy until its action is done, and the toast with it', async () => {
    const settle: { done(): void; fail(reason: unknown): void }[] = []
    // Keeps the ends of each promise, so the test decides when a press is over: `settle[0]`
    // belongs to the first press, `settle[1]` to the second.
    const onAction = () => new Promise<void>((done, fail) => void settle.push({ done, fail }))
    showRegion({
      children: () => (
        <Toast>
          <ToastTitle />
          <ToastAction>{({ error }: { error?: string }) => error ?? 'Send'}</ToastAction>
        </Toast>
      ),
    })
    toaster({ title: 'One', duration: 1000, action: { label: 'Send', onAction } })
    // Waits for the label first, as it changes with the error. The click is made on the element
    // itself and moves no pointer, so hovering can't be what keeps the toast.
    const press = async (name: string) => {
      await vi.waitFor(() => expect(titles()).toEqual([`One${name}`]))
      ;(button(name).element() as HTMLElement).click()
    }
    await press('Send')
    await expect.element(button('Send')).toHaveAttribute('aria-busy', 'true')
    // Longer than the 1000 ms of the toast: only the action under way keeps it from closing.
    await wait(1100)
    expect(titles()).toEqual(['OneSend'])
    // The reason of the failure reaches the children of the button as `error`, so its name is now
    // 'Offline', and it can be pressed again.
    settle[0]!.fail('Offline')
    await press('Offline')
    settle[1]!.done()
    await vi.waitFor(() => expect(titles()).toEqual([]))
  })

  it('goes with a swipe towards its edge, and comes back from any other', async () => {
    const reasons: string[] = []
    // In the centre only the way down leads out; at a corner a sideways swipe would do as well.
    showRegion({ align: 'center' })
    toaster('One', { onDismiss: ({ reason }) => void reasons.push(reason) })
    await vi.waitFor(() => expect(titles()).toEqual(['One']))
    const el = toasts()[0] as HTMLElement
    // All events share one pointer id, so that they count as a single finger.
    const send = (type: string, y: number) =>
      el.dispatchEvent(
        new PointerEvent(type, {
          ...{ bubbles: true, cancelable: true, pointerId: 3, pointerType: 'touch', isPrimary: true, buttons: 1 },
          ...{ clientX: 400, clientY: 500 + y },
        }),
      )
    const swipe = async (way: number) => {
      send('pointerdown', 0)
      // Three steps with a pause between them, for 60 at 18, 36 and 60 pixels, so that it moves
      // like a finger and not in one jump.
      for (const part of [0.3, 0.6, 1]) {
        send('pointermove', way * part)
        await wait(20)
      }
      send('pointerup', way)
    }
    // Upwards leads away from the edge: the toast stays and its offset is removed again, not left
    // at some value.
    await swipe(-60)
    expect([titles(), el.style.getPropertyValue('--toast-swipe-y')]).toEqual([['One'], ''])
    await swipe(60)
    // The direction is there as soon as the finger lifts, because the style of the way out depends
    // on it.
    expect(el.getAttribute('data-swipe-direction')).toBe('down')
    await vi.waitFor(() => expect(titles()).toEqual([]))
    expect(reasons).toEqual(['swipe'])
  })
})

describe('on a page', () => {
  let manager: ToastManager
  beforeEach(() => {
    document.body.innerHTML = '<main></main>'
    root = createRoot(document.querySelector('main')!)
    // A manager of its own, not the one of the page, so no toast is carried from one test to the
    // next.
    manager = createToastManager()
    show(
      <ToastProvider manager={manager}>
        <input aria-label="Message" />
      </ToastProvider>,
    )
  })
  afterEach(() => {
    flushSync(() => root.unmount())
    document.body.replaceChildren()
  })

  it('a toast has its mark, its action with its keys, and a way to close it', async () => {
    const pressed = vi.fn()
    const notice = { title: 'Not pushed', data: { tone: 'error' as const, shortcut: 'Ctrl+R' } }
    manager.add({ ...notice, actionProps: { children: 'Try again', onClick: pressed } })
    await button('Try again').click()
    // The press ran the handler once and left the toast open. Its text is title, label and keys in
    // a row.
    expect([pressed.mock.calls.length, titles()]).toEqual([1, ['Not pushedTry againCtrl+R']])
    expect(toasts()[0]!.querySelector('svg')).not.toBe(null)
    await button('Dismiss').click()
    await vi.waitFor(() => expect(titles()).toEqual([]))
    manager.add({ ...notice })
    await vi.waitFor(() => expect(titles()).toEqual(['Not pushed']))
  })

  it('something is taken back once: by the button, or by key while the toast is there', async () => {
    const undone: string[] = []
    const offer = (title: string) => showUndoToast(manager, title, () => undone.push(title))
    const undoKey = () => userEvent.keyboard('{Control>}z{/Control}')
    for (const title of ['One', 'Two', 'Three']) offer(title)
    // Older toasts keep their `kbd`, but empty; only the newest has the keys in it.
    const keys = () => toasts().map((el) => el.querySelector('kbd')?.textContent !== '')
    await vi.waitFor(() => expect(keys(), 'only the last one shows the key').toEqual([true, false, false]))
    // The second press comes right after the first and must not fall through to 'Two'.
    await undoKey()
    await undoKey()
    expect(undone).toEqual(['Three'])
    await vi.waitFor(() => expect(titles()).toHaveLength(2))
    // 'Two' and 'One' are left, newest first, so the last button is that of 'One'.
    await button('Undo').last().click()
    expect(undone).toEqual(['Three', 'One'])
    ;(document.activeElement as HTMLElement).blur()
    offer('Four')
    // Typing puts the focus in the field, where Ctrl+Z undoes the words; 'Four' stays as it is and
    // the count stays at two.
    await userEvent.type(page.getByLabelText('Message'), 'words')
    await undoKey()
    expect(undone, 'the key belongs to the text').toHaveLength(2)
  })
})

it('parts outside a toast say so', () => {
  const errors: unknown[] = []
  // An error thrown while rendering ends in this callback, where the test can read it. The title
  // has text of its own and must throw all the same.
  const own = createRoot(document.createElement('div'), { onUncaughtError: (error) => errors.push(error) })
  flushSync(() => own.render(<ToastTitle>No</ToastTitle>))
  own.unmount()
  expect(String(errors[0])).toContain('ToastTitle must be used inside <Toast>, in a <ToastRegion>.')
})
