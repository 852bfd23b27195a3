/*
 * Opens dialogs in a real browser page and checks what a person meets: focus, keys, presses, and
 * how and why a dialog closes. The tests render through show into a root in main, with aside as
 * the container for portals, so the page can become inert while the dialog stays usable. Both are
 * made afresh before each test. The first group runs twice, with and without a transition, and the
 * second measures the titled dialog in its own layout.
 */
import '#core/look/index.css'
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import { PortalContainerContext } from '#renderer/kit/core/react/portal.ts'
import type { ChangeDetails } from '#renderer/kit/core/types.ts'
import type { DismissAttempt, PopupApi } from '#renderer/kit/popup/types.ts'
import { defineDialog, dialog } from './definition.ts'
import {
  createDialogParts,
  Dialog,
  DialogBackdrop,
  DialogClose,
  DialogContent,
  DialogShortcut,
  DialogTitle,
  DialogTrigger,
} from './dialogParts.tsx'
import { ModalDialog } from './TitledDialog.tsx'

/** The root as it is without the components, which tell the page less. */
const Raw = createParts(dialog, {})

/**
 * Replaced before each test. An empty overlays means that the dialog and its backdrop have left
 * the page, not just begun to close.
 */
let root: Root
let overlays: HTMLElement

/**
 * flushSync has the tree in the page before the next statement runs. StrictMode mounts effects
 * twice in development, which shows up a cleanup that doesn't undo its setup. Showing another tree
 * updates the same root, so state is kept where the elements match.
 */
const show = (node: ReactNode) =>
  flushSync(() =>
    root.render(
      <StrictMode>
        <PortalContainerContext value={overlays}>{node}</PortalContainerContext>
      </StrictMode>,
    ),
  )
const wait = (time: number) => new Promise((done) => setTimeout(done, time))
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * The ending $= matches dialog and alertdialog alike. It goes by data-open rather than by
 * presence, so a dialog that is still fading out needn't be waited for.
 */
const openDialogs = () => document.querySelectorAll('[role$="dialog"][data-open]').length
/**
 * The point is inside the viewport of 900 by 600 but left of the dialog, which the styles below
 * pin 200px from the left. force skips the check that the root element itself would get the press,
 * as a backdrop may lie over it.
 */
const pressBeside = () => userEvent.click(document.documentElement, { position: { x: 5, y: 590 }, force: true })
/** Until the page behind is locked. */
const locked = () => vi.waitFor(() => expect(document.querySelector('main')!.inert).toBe(true))

// A transition of 0ms fires no transitionend, so a dialog that relied on that event alone would
// never leave in the second round.
describe.each([
  ['with animations', '60ms'],
  ['without animations', '0ms'],
])('a dialog %s', (_, duration) => {
  beforeEach(async () => {
    await page.viewport(900, 600)
    // The fixed place of the dialog is what makes pressBeside a press outside it. Setting
    // innerHTML throws away the former main and aside, so overlays and root can only be looked up
    // afterwards.
    document.body.innerHTML = `<style>
      [role$="dialog"] { inset: 100px auto auto 200px !important; width: 300px; transition: opacity ${duration} }
      [role$="dialog"]:is([data-starting-style], [data-ending-style]) { opacity: 0 }
      [role="presentation"] { position: fixed; inset: 0 !important }
    </style><main></main><aside></aside>`
    overlays = document.querySelector('aside')!
    root = createRoot(document.querySelector('main')!)
  })
  // Unmounting comes first and synchronously, so that cleanups still find their elements in the
  // page.
  afterEach(() => {
    flushSync(() => root.unmount())
    document.body.replaceChildren()
  })

  it('has the person’s whole attention, and gives the focus back', async () => {
    show(
      <Dialog>
        <DialogTrigger>Settings</DialogTrigger>
        <DialogBackdrop />
        <DialogContent>
          <button type="button">One</button>
          <button type="button">Two</button>
        </DialogContent>
      </Dialog>,
    )
    // The trigger of a modal dialog goes without aria-expanded while it is closed too, since the
    // attribute depends on modal and not on open.
    await expect.element(button('Settings')).not.toHaveAttribute('aria-expanded')
    await button('Settings').click()
    // It has no title, so it is called like its trigger.
    await expect.element(page.getByRole('dialog', { name: 'Settings' })).toHaveAttribute('aria-modal', 'true')
    await expect.element(button('One')).toHaveFocus()
    await locked()
    // Shift+Tab on the first button goes round to the last, and Tab on the last comes back to the
    // first: the focus can't leave the dialog.
    await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
    await expect.element(button('Two')).toHaveFocus()
    await userEvent.keyboard('{Tab}')
    await expect.element(button('One')).toHaveFocus()
    await pressBeside()
    // The dialog leaves after its transition, so this has to be waited for before looking at the
    // focus and the inert page.
    await vi.waitFor(() => expect(overlays.childElementCount).toBe(0))
    await expect.element(button('Settings')).toHaveFocus()
    expect(document.querySelector('main')!.inert).toBe(false)
  })

  // With dismissible false, dialogRefusal answers "attempt" to Escape and to a press outside,
  // which the page hears as tries. The press on the close button has the reason close-press, which
  // isn't refused.
  it('that must be answered stays, and tells of each try to leave it', async () => {
    const tries: string[] = []
    show(
      <Dialog defaultOpen dismissible={false} onDismissAttempt={({ reason }: DismissAttempt) => tries.push(reason)}>
        <DialogContent>
          <DialogClose>Answer</DialogClose>
        </DialogContent>
      </Dialog>,
    )
    await expect.element(button('Answer')).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await pressBeside()
    expect([openDialogs(), tries]).toEqual([1, ['escape-key', 'outside-press']])
    await button('Answer').click()
    expect(openDialogs()).toBe(0)
  })

  // With modal false, closeOnOutsidePress is false by default, so a press on the page is refused.
  // That refusal is "silent", because the page goes on beside the dialog, and so no try is
  // reported.
  it('beside the page leaves it the presses and the Escape that are the page’s', async () => {
    const tries = vi.fn()
    const heard = vi.fn()
    // Listens for the first key only, the Escape pressed in the page's own field. The later one,
    // pressed in the dialog, isn't recorded.
    window.addEventListener('keydown', ({ key, defaultPrevented }) => heard(key, defaultPrevented), { once: true })
    show(
      <>
        <input aria-label="Message" />
        <Dialog defaultOpen modal={false} onDismissAttempt={tries}>
          <DialogContent>
            <input aria-label="Call" />
          </DialogContent>
        </Dialog>
      </>,
    )
    await page.getByLabelText('Message').click()
    // The focus is in Message, outside the dialog, so besideEscape doesn't pass the key on and its
    // default stays allowed.
    await userEvent.keyboard('{Escape}')
    expect(heard).toHaveBeenCalledWith('Escape', false)
    expect([openDialogs(), tries.mock.calls.length]).toEqual([1, 0])
    // Now the focus is within the dialog, and the same key closes it.
    await page.getByLabelText('Call').click()
    await userEvent.keyboard('{Escape}')
    expect(openDialogs()).toBe(0)
  })

  it('waits for what its button does, and stays when that fails', async () => {
    const closed: (string | undefined)[] = []
    const tries: string[] = []
    let finish!: (value?: unknown) => void
    let fail!: (reason: unknown) => void
    // The executor runs at once, so finish and fail belong to the latest press. The second press
    // below gets a new promise and new functions.
    const action = () => new Promise((done, failed) => ([finish, fail] = [done, failed]))
    show(
      <Raw.Root
        defaultOpen
        onDismissAttempt={({ reason }: DismissAttempt) => void tries.push(reason)}
        onOpenChange={(_, { reason, returnValue }: ChangeDetails) => void closed.push(reason, returnValue)}
      >
        <DialogContent>
          <DialogClose value="saved" action={action}>
            {({ error }: { error?: Error }) => error?.message ?? 'Save'}
          </DialogClose>
          <DialogClose>Cancel</DialogClose>
        </DialogContent>
      </Raw.Root>,
    )
    await button('Save').click()
    await expect.element(button('Save')).toHaveAttribute('aria-busy', 'true')
    // The two are refused at different places. closePress drops a press while another button is
    // pending, without a word, but Escape goes through dialogRefusal and counts as a try. Hence
    // one entry and not two.
    await button('Cancel').click()
    await userEvent.keyboard('{Escape}')
    expect([openDialogs(), tries]).toEqual([1, ['escape-key']])
    // The reason is stored under the key of this button, whose render function then shows the
    // message in place of Save.
    fail(new Error('No room'))
    await expect.element(button('No room')).not.toHaveAttribute('aria-busy')
    // A new press takes the old error away before the action runs, so the label is Save again
    // while the second try is under way.
    await button('No room').click()
    await expect.element(button('Save')).toBeVisible()
    finish()
    // One close adds two entries, its reason and the value of the button. Nothing before them
    // means that the failed try closed nothing.
    await vi.waitFor(() => expect(closed).toEqual(['action', 'saved']))
  })

  // The action remembers the count of closes at its start. Closing from outside raises it, so when
  // the promise is fulfilled the numbers differ and the result is dropped.
  it('can be closed from outside while its button works, which then comes too late', async () => {
    const heard = vi.fn()
    let finish!: (value?: unknown) => void
    const view = (open: boolean) => (
      <Dialog open={open} onOpenChange={heard}>
        <DialogContent>
          <DialogClose action={() => new Promise((done) => (finish = done))}>Save</DialogClose>
        </DialogContent>
      </Dialog>
    )
    show(view(true))
    await button('Save').click()
    show(view(false))
    // Open again before the promise is fulfilled, so that a late result would have a dialog to
    // close by mistake.
    show(view(true))
    finish()
    // Nothing is expected to happen, so there is no change to wait for: the pause gives the
    // promise's callbacks time to run.
    await wait(20)
    expect([openDialogs(), heard.mock.calls.length]).toEqual([1, 0])
    await expect.element(button('Save')).not.toHaveAttribute('aria-busy')
  })

  it('opened from a dialog lies on it, keeps its keys to itself, and goes with it', async () => {
    const reasons: string[] = []
    let outer!: PopupApi
    // The controller option hands the dialog's api to the test, which uses it below to close the
    // outer dialog without any press.
    show(
      <Dialog controller={{ [Symbol.for('ui-sdk.controller.attach')]: (api: PopupApi) => (outer = api) }}>
        <DialogTrigger>Outer</DialogTrigger>
        <DialogContent>
          <DialogTitle>Outer</DialogTitle>
          <button type="button">Below</button>
          <Raw.Root onOpenChange={(_, { reason }: ChangeDetails) => void reasons.push(reason)}>
            <DialogTrigger>Inner</DialogTrigger>
            <DialogContent>
              <DialogTitle>Inner</DialogTitle>
              <button type="button">One</button>
              <button type="button">Two</button>
            </DialogContent>
          </Raw.Root>
        </DialogContent>
      </Dialog>,
    )
    await button('Outer').click()
    await button('Inner').click()
    await expect.element(button('One')).toHaveFocus()
    // includeHidden is needed because the outer dialog is hidden from assistive technology while
    // the modal inner one lies on it.
    const [below, above] = ['Outer', 'Inner'].map(
      (name) => page.getByRole('dialog', { name, includeHidden: true }).element() as HTMLElement,
    )
    expect([below!.dataset.nestedOpen, below!.style.getPropertyValue('--dialog-stack')]).toEqual(['', '1'])
    expect([above!.dataset.nested, above!.dataset.nestedOpen]).toEqual(['', undefined])
    await userEvent.keyboard('{Tab}')
    await expect.element(button('Two')).toHaveFocus()
    await userEvent.keyboard('{Tab}')
    await expect.element(button('One')).toHaveFocus()
    // Closes the inner dialog alone: one stays open, and it no longer counts anything on top of
    // it.
    await userEvent.keyboard('{Escape}')
    await expect.element(button('Inner')).toHaveFocus()
    expect([openDialogs(), below!.dataset.nestedOpen]).toEqual([1, undefined])
    await userEvent.keyboard('{Enter}')
    await expect.element(button('One')).toHaveFocus()
    // The stack closes the inner dialog along with the outer one, with the reason parent-close and
    // without moving the focus. So the focus ends on the Outer trigger, not on Inner, which is
    // gone.
    outer.close()
    await vi.waitFor(() => expect(overlays.childElementCount).toBe(0))
    expect(reasons).toEqual(['trigger-press', 'escape-key', 'trigger-press', 'parent-close'])
    await expect.element(button('Outer')).toHaveFocus()
  })

  // The inner dialog is unmounted while open, so no close is reported. Its onShow cleanup still
  // calls stack.leave, which brings the count of the outer one back to 0.
  it('knows when the dialog on it is taken away without having closed', async () => {
    const view = (asks: boolean) => (
      <Dialog open>
        <DialogContent>
          <DialogTitle>Outer</DialogTitle>
          {asks && (
            <Dialog>
              <DialogTrigger>Remove</DialogTrigger>
              <DialogContent>Sure?</DialogContent>
            </Dialog>
          )}
        </DialogContent>
      </Dialog>
    )
    const outer = page.getByRole('dialog', { name: 'Outer', includeHidden: true })
    show(view(true))
    await button('Remove').click()
    await expect.element(outer).toHaveAttribute('data-nested-open')
    show(view(false))
    await vi.waitFor(() => expect(outer.element()).not.toHaveAttribute('data-nested-open'))
  })

  it('stays for a press on what belongs to it, wherever that is', async () => {
    show(
      <>
        <button type="button" id="palette">
          Colours
        </button>
        <Dialog defaultOpen persistentElements={['#palette']}>
          <DialogContent>
            <input aria-label="Name" />
          </DialogContent>
        </Dialog>
      </>,
    )
    // The button lies in main, so main must not be inert, or the press wouldn't reach it.
    await vi.waitFor(() => expect(document.querySelector<HTMLElement>('aside + *, main')!.inert).toBe(false))
    await button('Colours').click()
    expect(openDialogs()).toBe(1)
    // Only the listed element is spared: a press elsewhere still closes the dialog.
    await pressBeside()
    expect(openDialogs()).toBe(0)
  })

  it('begins where the page says', async () => {
    show(
      <Dialog>
        <DialogTrigger shortcut="mod+k">
          Find
          <DialogShortcut />
        </DialogTrigger>
        <DialogContent>
          <button type="button">First</button>
          <input aria-label="Words" data-autofocus="" />
        </DialogContent>
      </Dialog>,
    )
    // The test counts on a platform where mod stands for Ctrl, both in the label and in the keys.
    await expect.element(button('Find')).toHaveTextContent(/Ctrl\+K/)
    await userEvent.keyboard('{Control>}k{/Control}')
    // initialFocus in the controller looks for data-autofocus first, so the field wins over the
    // button before it.
    await expect.element(page.getByLabelText('Words')).toHaveFocus()
  })

  it('that asks a question is left by its answers only', async () => {
    const alert = defineDialog('alert-dialog', true)
    const Alert = createDialogParts(alert as never, 'AlertDialog')
    // The alert flag outweighs modal={false}: the dialog is marked as modal and the page behind is
    // locked all the same.
    show(
      <Alert.Root modal={false}>
        <Alert.Trigger>Delete</Alert.Trigger>
        <Alert.Content>
          <a href="#more">More</a>
          <Alert.Close>Keep</Alert.Close>
        </Alert.Content>
      </Alert.Root>,
    )
    await button('Delete').click()
    await expect.element(page.getByRole('alertdialog')).toHaveAttribute('aria-modal', 'true')
    // An alert dialog begins at its first close button that can be tabbed to, so the link before
    // it is passed over.
    await expect.element(button('Keep')).toHaveFocus()
    await locked()
    await pressBeside()
    expect(openDialogs()).toBe(1)
    // Keep still has the focus after the press outside, so Enter presses it and the dialog closes.
    await userEvent.keyboard('{Enter}')
    expect(openDialogs()).toBe(0)
  })
})

describe('a titled dialog', () => {
  // Unlike the first group this adds no styles, because the sizes measured below have to come from
  // the dialog's own.
  beforeEach(async () => {
    await page.viewport(900, 600)
    document.body.innerHTML = '<main></main><aside></aside>'
    overlays = document.querySelector('aside')!
    root = createRoot(document.querySelector('main')!)
  })
  afterEach(() => {
    flushSync(() => root.unmount())
    document.body.replaceChildren()
  })

  // The height decides whether the body scrolls: 4000 is far more than the viewport of 600 can
  // show, 40 fits.
  const view = (height: number) => (
    <ModalDialog
      trigger={<Button>Shortcuts</Button>}
      title="Shortcuts"
      description="All keys"
      closeLabel="Close"
      actions={<DialogClose render={<Button variant="primary">Done</Button>} />}
    >
      <p style={{ height }}>All of them</p>
    </ModalDialog>
  )

  it('scrolls by its keys at once when it is long', async () => {
    show(view(4000))
    await button('Shortcuts').click()
    const found = page.getByRole('dialog', { name: 'Shortcuts' })
    await expect.element(found).toHaveFocus()
    await expect.element(found).toHaveAccessibleDescription('All keys')
    // The body has the role of a region only once it has been measured as too long, so finding it
    // proves that as well.
    const body = page.getByRole('region', { name: 'Shortcuts' }).element()
    const scrolledBy = async (keys: string) => {
      await userEvent.keyboard(keys)
      return Math.round(body.scrollTop)
    }
    // Nine tenths of the visible height, as PAGE has it. Both sides are rounded because scrollTop
    // can be a fraction.
    const screen = Math.round(0.9 * body.clientHeight)
    // Two lines down and one up: 40 + 40 - 40 = 40.
    expect(await scrolledBy('{ArrowDown}{ArrowDown}{ArrowUp}')).toBe(40)
    expect(await scrolledBy('{Home}{PageDown}')).toBe(screen)
    // Space goes a page down and Shift+Space the same page up, which ends where it began.
    expect(await scrolledBy(' {Shift>} {/Shift}')).toBe(screen)
    // End asks for more than there is, and the browser stops at the full height less the visible
    // part.
    expect(await scrolledBy('{End}')).toBe(body.scrollHeight - body.clientHeight)
    // With Control held the handler returns early, so Home leaves the body at its end.
    expect(await scrolledBy('{Control>}{Home}{/Control}')).toBe(body.scrollHeight - body.clientHeight)
    // The first Tab reaches the close button in the header, the second the body, which can take
    // the focus only while it scrolls.
    await userEvent.keyboard('{Tab}{Tab}')
    expect(document.activeElement).toBe(body)
  })

  it('cuts off neither a long path nor the focus ring of a control at the edge of its body', async () => {
    // The path repeats 7 characters 40 times, 280 in a row without a space, so it fits only if it
    // may break anywhere.
    show(
      <ModalDialog open title="Remove" description={'/folder'.repeat(40)} closeLabel="Close" actions="Done">
        <Button>Only</Button>
      </ModalDialog>,
    )
    await expect.element(page.getByRole('dialog')).toHaveFocus()
    await userEvent.keyboard('{Tab}{Tab}')
    const control = button('Only').element() as HTMLElement
    const { outlineWidth, outlineOffset } = getComputedStyle(control)
    // How far the ring reaches past the control on one side. With an outline of 2px at an offset
    // of 2px that is 4, so the body has to be at least 8 taller than the button.
    const ring = Number.parseFloat(outlineWidth) + Number.parseFloat(outlineOffset)
    // A soft expectation lets the test go on, so the path is checked even when the ring has no
    // room.
    expect.soft(control.parentElement!.clientHeight - control.offsetHeight).toBeGreaterThanOrEqual(2 * ring)
    const path = page.getByText('/folder').element()
    expect(path.scrollWidth).toBe(path.clientWidth)
  })

  it('has nothing to scroll when it is short', async () => {
    show(view(40))
    await button('Shortcuts').click()
    await expect.element(page.getByRole('dialog')).toHaveFocus()
    await expect.element(page.getByRole('region')).not.toBeInTheDocument()
    for (const way of ['Close', 'Done']) {
      await button(way).click()
      await expect.element(button('Shortcuts')).toHaveFocus()
      // The focus is back on the trigger, so Enter opens the dialog again for the next way. After
      // the last one it stays open until afterEach unmounts it.
      await userEvent.keyboard('{Enter}')
    }
  })
})
