/*
 * Runs tooltips in a real browser, with real pointer and key input, and checks what a person sees
 * and what a screen reader is told. The first group runs twice, with and without a transition, as
 * closing must end properly in both cases. The second looks at names, descriptions and button
 * types. `show` renders into `root` and sends portals to `overlays`; both are made anew before
 * each test, so a test has to call `show` before it looks for anything.
 */
import { createRef, type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ElementProps } from '#renderer/kit/core/react/elementProps.ts'
import { PortalContainerContext } from '#renderer/kit/core/react/portal.ts'
import type { ChangeDetails } from '#renderer/kit/core/types.ts'
import { Dialog, DialogContent } from '#renderer/kit/dialog/dialogParts.tsx'
import { SearchIcon } from '#renderer/kit/icons/icons.ts'
import { Tooltip } from './Tooltip.tsx'
import { TooltipContent, TooltipRoot, TooltipShortcut, TooltipTrigger } from './tooltipParts.tsx'

let root: Root
let overlays: HTMLElement

/**
 * `flushSync` has the elements in the page when this returns. A second call renders into the same
 * root, so it updates what is there instead of mounting it again. In development, StrictMode also
 * sets up, cleans up and sets up each effect on mount, which a binding has to survive.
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
 * Null when none is open. The content may be in the page while it is closed, so `data-open`
 * decides and not the element's presence.
 */
const openText = () => document.querySelector('[role="tooltip"][data-open]')?.textContent ?? null
const opens = (text: string) => vi.waitFor(() => expect(openText()).toBe(text))
const closes = () => vi.waitFor(() => expect(openText()).toBe(null))
/**
 * Near the lower right corner of the window of 900 by 600 that the first group sets, far from the
 * controls at its upper left.
 */
const away = () => userEvent.hover(document.documentElement, { position: { x: 880, y: 590 } })

describe.each([
  ['with animations', '60ms'],
  ['without animations', '0ms'],
])('a tooltip %s', (_, duration) => {
  beforeEach(async () => {
    await page.viewport(900, 600)
    document.body.innerHTML = `<style>
      [role="tooltip"] { transition: opacity ${duration} }
      [role="tooltip"]:is([data-starting-style], [data-ending-style]) { opacity: 0 }
      main { padding: 100px; display: flex; gap: 100px; align-items: start }
    </style><main></main><aside></aside>`
    overlays = document.querySelector('aside')!
    root = createRoot(document.querySelector('main')!)
    // The pointer stays where the last test left it, and could rest on a control as soon as this
    // one renders.
    await away()
    // No tooltip of an earlier test has just been seen.
    await wait(420)
  })
  afterEach(async () => {
    // Unmounts first, so that cleanups run while their elements are still in the page.
    flushSync(() => root.unmount())
    document.body.replaceChildren()
  })

  it('waits for the pointer to rest, and the next one follows at once', async () => {
    // Zero stands for not yet: `||=` below keeps the first time and ignores later calls.
    let [entered, opened] = [0, 0]
    show(
      <>
        <Tooltip
          label="Copies the link"
          shouldOpen={() => {
            opened ||= performance.now()
            return true
          }}
        >
          <button type="button" onPointerEnter={() => (entered ||= performance.now())}>
            Copy
          </button>
        </Tooltip>
        <Tooltip label="Moves the link">
          <button type="button">Move</button>
        </Tooltip>
      </>,
    )
    await button('Copy').hover()
    await opens('Copies the link')
    // Measured from the pointer's entering to the first question whether it may open, so the
    // polling in `opens` doesn't add to it.
    expect(opened - entered).toBeGreaterThan(590)
    await button('Move').hover()
    await opens('Moves the link')
    expect(document.querySelector('[data-open]')!.hasAttribute('data-instant')).toBe(true)
    // The first must have given up `data-open` by now, even if it is still fading out.
    expect(document.querySelectorAll('[role="tooltip"][data-open]')).toHaveLength(1)
    await away()
    await closes()
    // Closed, it is only words again.
    await vi.waitFor(() => expect(document.querySelector('[data-slot="tooltip-content"]')).toBe(null))
  })

  it('opens for the keyboard, and Tab goes on as if it weren’t there', async () => {
    show(
      <>
        <Tooltip label="Copies the link" shortcut="Ctrl+C">
          <button type="button">Copy</button>
        </Tooltip>
        <button type="button">After</button>
      </>,
    )
    await userEvent.keyboard('{Tab}')
    await expect.element(button('Copy')).toHaveFocus()
    // Text content joins the label and the key cap without a space.
    await opens('Copies the linkCtrl+C')
    // What lies beneath it can be pressed all the same.
    const { left, top } = document.querySelector('[data-slot="tooltip-content"]')!.getBoundingClientRect()
    // A point 9 px inside the popup's corner. `elementFromPoint` passes over what has
    // `pointer-events: none`, so it must find something else there. If it found nothing at all,
    // the result would be undefined and the check would fail too.
    expect(document.elementFromPoint(left + 9, top + 9)?.closest('[role="tooltip"]')).toBe(null)
    await userEvent.keyboard('{Tab}')
    await expect.element(button('After')).toHaveFocus()
    await closes()
    // The window gets the focus back, not the person's keys.
    await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
    await opens('Copies the linkCtrl+C')
    const copy = button('Copy').element() as HTMLElement
    copy.blur()
    // Plays a window that loses the focus: the control is blurred, then the window hears `blur`.
    // The `focus()` that follows stands for the browser giving the focus back, which must not open
    // the tooltip as Tab does.
    window.dispatchEvent(new Event('blur'))
    await closes()
    copy.focus()
    await wait(30)
    expect(openText()).toBe(null)
  })

  it('a press hides it until the pointer comes again', async () => {
    const pressed = vi.fn()
    show(
      <Tooltip label="Copies the link">
        <button type="button" onClick={pressed} style={{ width: 200 }}>
          Copy
        </button>
      </Tooltip>,
    )
    await button('Copy').hover()
    await opens('Copies the link')
    await button('Copy').click()
    await closes()
    expect(pressed).toHaveBeenCalledTimes(1)
    // Another point of the same button, which is 200 px wide for this: the pointer moves but never
    // leaves. The 700 ms are longer than the delay measured in the first test, so a tooltip that
    // was going to open would show by then.
    await button('Copy').hover({ position: { x: 10, y: 5 } })
    await wait(700)
    expect(openText()).toBe(null)
    await away()
    await wait(450)
    await button('Copy').hover()
    await opens('Copies the link')
  })

  it('Escape closes it and nothing beneath it', async () => {
    show(
      <Dialog defaultOpen>
        <DialogContent>
          <Tooltip label="Copies the link">
            <button type="button">Copy</button>
          </Tooltip>
        </DialogContent>
      </Dialog>,
    )
    // The dialog has moved the focus to its button, so Escape is pressed inside both layers. The
    // first press may take only the tooltip, the second the dialog.
    await expect.element(button('Copy')).toHaveFocus()
    await button('Copy').hover()
    await opens('Copies the link')
    await userEvent.keyboard('{Escape}')
    await closes()
    await expect.element(page.getByRole('dialog')).toBeVisible()
    await userEvent.keyboard('{Escape}')
    await vi.waitFor(() => expect(document.querySelector('[role="dialog"]')).toBe(null))
  })

  it('closes when its control moves, not when something else does', async () => {
    // 60 px high with 300 px of filler, so that each pane can scroll by itself.
    const pane = (id: string, child: ReactNode) => (
      <div id={id} style={{ height: 60, width: 200, overflow: 'auto' }}>
        {child}
        <div style={{ height: 300 }} />
      </div>
    )
    show(
      <>
        {pane(
          'mine',
          <Tooltip label="Copies the link">
            <button type="button">Copy</button>
          </Tooltip>,
        )}
        {pane('other', null)}
      </>,
    )
    await button('Copy').hover()
    await opens('Copies the link')
    document.querySelector('#other')!.scrollTop = 40
    await wait(50)
    expect(openText()).toBe('Copies the link')
    // A single pixel is enough, as the tooltip would no longer sit at its control.
    document.querySelector('#mine')!.scrollTop = 1
    await closes()
  })

  it('leaves with its control', async () => {
    // The root and the content stay while only the trigger goes. No `pointerleave` can be counted
    // on then, so the close has to come from the trigger's own cleanup.
    const view = (there: boolean) => (
      <TooltipRoot delay={0}>
        {there && <TooltipTrigger>Copy</TooltipTrigger>}
        <TooltipContent>Copies the link</TooltipContent>
      </TooltipRoot>
    )
    show(view(true))
    await button('Copy').hover()
    await opens('Copies the link')
    show(view(false))
    await closes()
  })

  it('keeps a long path within the window', async () => {
    // 18 characters, 20 times: 360 without a space, far wider than the window unless the tooltip
    // breaks it.
    const path = '/a_folder_far_down'.repeat(20)
    show(
      <Tooltip label={<bdi>{path}</bdi>}>
        <button type="button">File</button>
      </Tooltip>,
    )
    await button('File').hover()
    await opens(path)
    const { left, right } = document.querySelector('[role="tooltip"] bdi')!.getBoundingClientRect()
    expect(left).toBeGreaterThanOrEqual(0)
    expect(right).toBeLessThanOrEqual(innerWidth)
  })

  it('stays closed when it is told to', async () => {
    const mayOpen = vi.fn(() => false)
    const ref = createRef<HTMLButtonElement>()
    show(
      <Tooltip label="Copies the link" shouldOpen={mayOpen}>
        <button type="button" ref={ref}>
          Copy
        </button>
      </Tooltip>,
    )
    expect(ref.current?.textContent).toBe('Copy')
    await button('Copy').hover()
    // Waits until the question was asked; otherwise the tooltip would be closed merely because its
    // delay was still running.
    await vi.waitFor(() => expect(mayOpen).toHaveBeenCalled())
    await wait(50)
    expect(openText()).toBe(null)
  })

  it('one that a press opens says its words, and the next press closes it', async () => {
    const reasons: string[] = []
    show(
      <TooltipRoot toggleable onOpenChange={(_open: boolean, { reason }: ChangeDetails) => reasons.push(reason)}>
        <TooltipTrigger>Help</TooltipTrigger>
        <TooltipContent>Only you see this</TooltipContent>
      </TooltipRoot>,
    )
    await button('Help').click()
    await opens('Only you see this')
    // Focus and pointer were on the button already, so words that a press brings up are also put
    // into a live region.
    await vi.waitFor(() => expect(document.querySelector('[role="status"]')?.textContent).toBe('Only you see this'))
    await button('Help').click()
    await closes()
    // What the pointer has opened, a press keeps.
    await away()
    await button('Help').hover()
    await opens('Only you see this')
    await button('Help').click()
    await away()
    await wait(50)
    expect(openText()).toBe('Only you see this')
    // Three changes in all: a press opens, a press closes, the pointer opens. The press after that
    // and the pointer's leaving add none, which shows that the tooltip was kept and not closed and
    // opened again.
    expect(reasons).toEqual(['trigger-press', 'trigger-press', 'trigger-hover'])
  })
})

describe('a screen reader', () => {
  beforeEach(() => {
    document.body.innerHTML = '<main></main><aside></aside>'
    overlays = document.querySelector('aside')!
    root = createRoot(document.querySelector('main')!)
  })
  afterEach(() => {
    flushSync(() => root.unmount())
    document.body.replaceChildren()
  })

  // The last two columns are what the browser computes as name and description. With the label
  // `Find files`, a bare icon takes it as its name and has no description, while a button that
  // says `Find` keeps its name and is described by it. In the last row the page's own description
  // comes first: `Slow`, then `Find files`.
  it.each<[what: string, control: ElementProps, name: string, description: string]>([
    ['an icon is called by it', {}, 'Find files', ''],
    ['words are described by it', { children: 'Find' }, 'Find', 'Find files'],
    ['a name isn’t said twice', { 'aria-label': 'Find files' }, 'Find files', ''],
    ['a name of its own stays', { 'aria-label': 'Search' }, 'Search', 'Find files'],
    ['the page’s own description stays', { children: 'Find', 'aria-describedby': 'more' }, 'Find', 'Slow Find files'],
  ])('%s', async (_, { children = <SearchIcon />, ...props }, name, description) => {
    show(
      <>
        <Tooltip label="Find files">
          <button type="button" {...props}>
            {children}
          </button>
        </Tooltip>
        <i id="more">Slow</i>
      </>,
    )
    await expect.element(page.getByRole('button')).toHaveAccessibleName(name)
    await expect.element(page.getByRole('button')).toHaveAccessibleDescription(description)
  })

  it('hears only the keys beside a name that it knows, also while the tooltip shows', async () => {
    show(
      <Tooltip label="Find files" shortcut="Ctrl+F">
        <button type="button" aria-label="Find files" />
      </Tooltip>,
    )
    await expect.element(page.getByRole('button')).toHaveAccessibleDescription('Ctrl+F')
    await userEvent.keyboard('{Tab}')
    await opens('Find filesCtrl+F')
    // The popup shows both label and keys, but its `aria-label` holds the keys alone, so opening
    // it doesn't change the description.
    await expect.element(page.getByRole('button')).toHaveAccessibleDescription('Ctrl+F')
  })

  it.each([
    ['submit', 'submit'],
    [undefined, 'button'],
  ] as const)('meets a button of type %s as %s', (type, expected) => {
    // biome-ignore lint/a11y/useButtonType: what becomes of one without is the question
    show(<Tooltip label="Find files">{type ? <button type={type} /> : <button />}</Tooltip>)
    // Reads the property and not the attribute: a button without a type would answer `submit` and
    // send a form around it. The tooltip gives it `button`, but leaves a `submit` that was asked
    // for.
    expect(document.querySelector('button')!.type).toBe(expected)
  })

  it('hears no keys that are only drawn, and always what the page says itself', async () => {
    const view = (text: string, label?: string) => (
      <TooltipRoot shortcut="mod+c">
        <TooltipTrigger>Link</TooltipTrigger>
        <TooltipContent aria-label={label}>
          {text}
          <TooltipShortcut />
        </TooltipContent>
      </TooltipRoot>
    )
    // Found without opening anything: the content is in the page while closed, because the trigger
    // refers to it.
    const content = () => document.querySelector('[role="tooltip"]')!
    show(view('Copy'))
    await expect.element(button('Link')).toHaveAttribute('aria-keyshortcuts', 'Control+C')
    await vi.waitFor(() => expect(content().textContent).toContain('Ctrl+C'))
    // The text also holds `Ctrl+C`, but that is only drawn, so the label is written with the rest.
    // When the text changes to `Copy it`, the observer has to write it again.
    await vi.waitFor(() => expect(content().getAttribute('aria-label')).toBe('Copy'))
    show(view('Copy it'))
    await vi.waitFor(() => expect(content().getAttribute('aria-label')).toBe('Copy it'))
    show(view('Copy', 'Mine'))
    // Gives the observer time to answer the change of text. Without the pause, the check could
    // pass before anything had tried to overwrite `Mine`.
    await wait(10)
    expect(content().getAttribute('aria-label')).toBe('Mine')
  })
})
