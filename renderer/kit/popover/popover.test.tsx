/*
 * Runs the popover in a real browser, with real pointer and keyboard input, once with a 60 ms fade
 * and once without. Before each test the page is built anew: main holds the React root, aside
 * receives the portalled panels, and the pointer is parked in a corner. The tests render through
 * show, which has finished when it returns, and then check focus, names, reported changes and
 * whether the panel is open.
 */
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import { PortalContainerContext } from '#renderer/kit/core/react/portal.ts'
import type { ChangeDetails } from '#renderer/kit/core/types.ts'
import { popover } from './definition.ts'
import { Popover } from './Popover.tsx'
import {
  PopoverClose,
  PopoverContent,
  PopoverDescription,
  PopoverRoot,
  PopoverShortcut,
  PopoverTitle,
  PopoverTrigger,
} from './popoverParts.tsx'

/**
 * Made anew before each test and unmounted after it; show renders into it.
 */
let root: Root
/**
 * The portal target. It has no children once the last panel has been removed, which tells a
 * finished exit from one that is still fading.
 */
let overlays: HTMLElement

/**
 * flushSync completes the render before the next line queries the page. StrictMode mounts effects
 * twice during development, so an effect that doesn't clean up after itself shows here.
 */
const show = (node: ReactNode) =>
  flushSync(() =>
    root.render(
      <StrictMode>
        <PortalContainerContext value={overlays}>{node}</PortalContainerContext>
      </StrictMode>,
    ),
  )
/**
 * For checks that nothing happens: polling for a state that already holds would pass at once and
 * prove nothing.
 */
const wait = (time: number) => new Promise((done) => setTimeout(done, time))

/**
 * With exact, the whole accessible name has to match and not just a piece of it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * A locator searches again at each use, so this one constant serves every test.
 */
const dialog = page.getByRole('dialog')
/**
 * Asks for data-open and not just for the dialog, since a closing panel stays on the page until
 * its fade ends.
 */
const isOpen = () => !!document.querySelector('[role="dialog"][data-open]')

describe.each([
  ['with animations', '60ms'],
  ['without animations', '0ms'],
])('a popover %s', (_, duration) => {
  beforeEach(async () => {
    // The tests use fixed coordinates, so the viewport needs a fixed size.
    await page.viewport(900, 600)
    // The panel's width of 200px and the gap of 200px between triggers are used by the position
    // check further down.
    document.body.innerHTML = `<style>
      [role="dialog"] { width: 200px; transition: opacity ${duration} }
      [role="dialog"]:is([data-starting-style], [data-ending-style]) { opacity: 0 }
      main { padding: 100px; display: flex; gap: 200px; align-items: start }
    </style><main></main><aside></aside>`
    overlays = document.querySelector('aside')!
    root = createRoot(document.querySelector('main')!)
    // The real pointer stays where the last test left it. Parked at the bottom left, it can't
    // hover over a new trigger by accident.
    await userEvent.hover(document.body, { position: { x: 5, y: 590 } })
  })
  afterEach(async () => {
    // React has to take down its tree, portals included, while the nodes are still there; only
    // then is the body emptied.
    flushSync(() => root.unmount())
    document.body.replaceChildren()
  })

  it('opens and closes by its trigger, and takes the focus along', async () => {
    const heard = vi.fn()
    show(
      <PopoverRoot onOpenChange={heard}>
        <PopoverTrigger>People</PopoverTrigger>
        <PopoverContent>
          <input aria-label="Name" />
        </PopoverContent>
      </PopoverRoot>,
    )
    await button('People').click()
    await expect.element(page.getByRole('textbox')).toHaveFocus()
    // Without a title it is called like its trigger.
    await expect.element(page.getByRole('dialog', { name: 'People' })).toBeVisible()
    await button('People').click()
    // Polls because the panel leaves the page only after its fade.
    await vi.waitFor(() => expect(overlays.childElementCount).toBe(0))
    await expect.element(button('People')).toHaveFocus()
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByRole('textbox')).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.element(button('People')).toHaveFocus()
    // Each change is heard once, and with the boolean alone: a second argument in a call would
    // fail this comparison.
    expect(heard.mock.calls).toEqual([[true], [false], [true], [false]])
  })

  it('goes from one trigger to the next, and opens again while it leaves', async () => {
    const heard = vi.fn()
    show(
      <PopoverRoot onOpenChange={heard}>
        <PopoverTrigger payload="one">First</PopoverTrigger>
        <PopoverTrigger payload="two">Second</PopoverTrigger>
        <PopoverContent>{({ payload }: { payload: string }) => `About ${payload}`}</PopoverContent>
      </PopoverRoot>,
    )
    await button('First').click()
    await expect.element(dialog).toHaveTextContent('About one')
    await button('Second').click()
    await expect.element(dialog).toHaveTextContent('About two')
    await expect.element(button('Second')).toHaveAttribute('aria-expanded', 'true')
    await expect.element(button('First')).toHaveAttribute('aria-expanded', 'false')
    // First begins just past x=100, so with the gap of 200 Second begins beyond 300. A 200px panel
    // centred on Second therefore starts to the right of 200, while one centred on First would
    // start to the left of it.
    const { left } = document.querySelector('[role="dialog"]')!.getBoundingClientRect()
    expect(left).toBeGreaterThan(200)
    // Moving to another trigger swaps payload and anchor but is no change of open, so only the
    // first press is reported.
    expect(heard.mock.calls).toEqual([[true]])
    // Escape gives the focus back to the trigger and starts the fade; Enter presses that trigger
    // in the middle of it. The wait of 150 ms outlasts the 60 ms fade, so a removal left over from
    // the first closing would show.
    await userEvent.keyboard('{Escape}{Enter}')
    await wait(150)
    expect(isOpen()).toBe(true)
    await expect.element(dialog).toBeVisible()
  })

  it('opens for a resting pointer, stays on the way to it, and closes when the pointer leaves', async () => {
    // Parts made directly from the primitive hand the change details to onOpenChange, and this
    // test needs the reason in them.
    const Raw = createParts(popover, { trigger: 'button', content: 'div' })
    const reasons: string[] = []
    let entered = 0
    let opened = 0
    // Moves the pointer to a point of the page instead of to an element.
    const at = (x: number, y: number) => userEvent.hover(document.documentElement, { position: { x, y } })
    show(
      <Raw.Root
        openOnHover
        onOpenChange={(_, { reason }: ChangeDetails) => {
          // Only the first opening is timed; later hovers leave the value alone.
          opened ||= performance.now()
          reasons.push(reason)
        }}
      >
        <Raw.Trigger onPointerEnter={() => (entered ||= performance.now())}>Details</Raw.Trigger>
        <Raw.Content sideOffset={40}>
          <p>Text</p>
          <button type="button">Inside</button>
        </Raw.Content>
      </Raw.Root>,
    )
    await button('Details').hover()
    await vi.waitFor(() => expect(isOpen()).toBe(true))
    // No delay is given, so this measures the default one: the pointer has to rest for about 0.3
    // seconds.
    expect(opened - entered).toBeGreaterThan(290)
    // The focus stays where the person has it.
    expect(document.activeElement).toBe(document.body)
    const trigger = button('Details').element().getBoundingClientRect()
    // The offset of 40 leaves a gap between trigger and panel. 20px below the trigger the pointer
    // is halfway across, over neither of them, and the panel has to stay.
    await at(trigger.x + 10, trigger.bottom + 20)
    await wait(30)
    expect(isOpen()).toBe(true)
    // Far to the right is not on the way to the panel, so this counts as leaving.
    await at(trigger.right + 300, trigger.y)
    await vi.waitFor(() => expect(isOpen()).toBe(false))
    expect(reasons).toEqual(['trigger-hover', 'trigger-hover'])

    // A press keeps it open, the next one closes it.
    await button('Details').hover()
    await vi.waitFor(() => expect(isOpen()).toBe(true))
    await button('Details').click()
    await at(700, 500)
    await wait(50)
    expect(isOpen()).toBe(true)
    await button('Details').click()
    // Checked without waiting: data-open goes with the click itself, even while the panel is still
    // fading.
    expect(isOpen()).toBe(false)

    // Whoever works in it isn't disturbed.
    await at(700, 500)
    await button('Details').hover()
    await vi.waitFor(() => expect(isOpen()).toBe(true))
    // Focus inside the panel holds it open, although the pointer leaves just as it did before.
    document.querySelector<HTMLElement>('[role="dialog"] button')!.focus()
    await at(700, 500)
    await wait(50)
    expect(isOpen()).toBe(true)
  })

  it('a finger is no resting pointer', async () => {
    show(
      <PopoverRoot openOnHover delay={1}>
        <PopoverTrigger>Details</PopoverTrigger>
        <PopoverContent>Text</PopoverContent>
      </PopoverRoot>,
    )
    // The test's own pointer is a mouse, so the touch event is made by hand.
    button('Details')
      .element()
      .dispatchEvent(new PointerEvent('pointerenter', { pointerType: 'touch' }))
    // With a delay of 1 ms a hover would have opened the panel well within these 50 ms.
    await wait(50)
    expect(isOpen()).toBe(false)
  })

  it('follows Tab as if it stood behind its trigger, and closes behind it', async () => {
    show(
      <>
        <PopoverRoot>
          <PopoverTrigger>Details</PopoverTrigger>
          <PopoverContent>
            <button type="button">Inside</button>
          </PopoverContent>
        </PopoverRoot>
        <button type="button">After</button>
      </>,
    )
    // The panel is portalled into the aside, behind everything in main. The browser's own order
    // would go from Details straight to After, so the popover has to steer Tab in both directions.
    await button('Details').click()
    await expect.element(button('Inside')).toHaveFocus()
    await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
    await expect.element(button('Details')).toHaveFocus()
    await userEvent.keyboard('{Tab}')
    await expect.element(button('Inside')).toHaveFocus()
    await userEvent.keyboard('{Tab}')
    await expect.element(button('After')).toHaveFocus()
    expect(isOpen()).toBe(false)
  })

  it('closes with its trigger gone, and the focus finds a neighbour', async () => {
    const view = (withTrigger: boolean) => (
      <>
        <button type="button">Before</button>
        <PopoverRoot>
          {withTrigger && <PopoverTrigger>Details</PopoverTrigger>}
          <PopoverContent>
            <PopoverClose>Done</PopoverClose>
          </PopoverContent>
        </PopoverRoot>
      </>
    )
    show(view(true))
    await button('Details').click()
    await expect.element(button('Done')).toHaveFocus()
    // The trigger goes while Done has the focus. Enter then presses Done, and as there is no
    // trigger to return to, the focus lands on Before.
    show(view(false))
    await userEvent.keyboard('{Enter}')
    await expect.element(button('Before')).toHaveFocus()
    expect(isOpen()).toBe(false)
  })

  it('is opened by keys from anywhere, and says which', async () => {
    show(
      <PopoverRoot>
        <PopoverTrigger shortcut="mod+k">
          Find
          <PopoverShortcut />
        </PopoverTrigger>
        <PopoverContent>
          <PopoverTitle>Find</PopoverTitle>
          <PopoverDescription>Anything</PopoverDescription>
        </PopoverContent>
      </PopoverRoot>,
    )
    // The expected keys hold where mod means Control, so not on a Mac. That the button is found by
    // the exact name Find also shows that the shortcut's text is no part of its name.
    await expect.element(button('Find')).toHaveAttribute('aria-keyshortcuts', 'Control+K')
    await expect.element(button('Find')).toHaveTextContent(/Ctrl\+K/)
    await userEvent.keyboard('{Control>}k{/Control}')
    await expect.element(page.getByRole('dialog', { name: 'Find' })).toHaveAccessibleDescription('Anything')
    await userEvent.keyboard('{Control>}k{/Control}')
    expect(isOpen()).toBe(false)
  })

  it('has triggers anywhere on the page, also before it is there itself', async () => {
    // An empty object is enough: trigger and root find each other by sharing the same one.
    const controller = {}
    const view = (withRoot: boolean) => (
      <>
        <PopoverTrigger controller={controller}>Far away</PopoverTrigger>
        {withRoot && (
          <PopoverRoot controller={controller}>
            <PopoverContent>Here</PopoverContent>
          </PopoverRoot>
        )}
      </>
    )
    show(view(false))
    // With no root there yet, the press opens nothing and does no harm.
    await button('Far away').click()
    expect(isOpen()).toBe(false)
    show(view(true))
    await button('Far away').click()
    await expect.element(dialog).toHaveTextContent('Here')
  })

  it('takes the focus where the page wants it, and gives it where the page wants it', async () => {
    // Plain objects serve as refs. They are still null when the content is first rendered, so they
    // have to be read when the focus moves.
    const [inside, after] = [{ current: null as HTMLInputElement | null }, { current: null as HTMLInputElement | null }]
    show(
      <>
        <PopoverRoot>
          <PopoverTrigger>Details</PopoverTrigger>
          <PopoverContent initialFocus={inside} finalFocus={after}>
            <input aria-label="first" />
            <input aria-label="second" ref={inside} />
          </PopoverContent>
        </PopoverRoot>
        <input aria-label="later" ref={after} />
      </>,
    )
    await button('Details').click()
    await expect.element(page.getByLabelText('second')).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.element(page.getByLabelText('later')).toHaveFocus()
  })

  it('works from a button of the page’s own', async () => {
    const pressed = vi.fn()
    show(
      <Popover
        title="Two people are here"
        description="Messages go to everyone."
        trigger={
          <button type="button" onClick={pressed}>
            People
          </button>
        }
      />,
    )
    await button('People').click()
    await expect.element(page.getByRole('dialog', { name: 'Two people are here' })).toBeVisible()
    // The page's handler and the popover's both run on one press, and neither runs twice.
    expect(pressed).toHaveBeenCalledTimes(1)
  })
})
