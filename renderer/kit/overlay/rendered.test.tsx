/*
 * Drives a minimal popup through React in a real browser and checks what opening, closing, removal
 * and hiding do to focus, the inert page and the overlay element. The `box` definition joins a
 * store to the popup controller, and `Box` turns it into components. `Content` renders into the
 * `aside`, a sibling of the `main` that holds the React root, so `main` can become inert without
 * the dialog. Each test renders through `show` into a fresh page, and a later `show` updates the
 * same root.
 */
import { Activity, type ReactNode, StrictMode } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { flushSync } from 'react-dom'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import { useRootHandle } from '#renderer/kit/core/react/handle.ts'
import { PortalContainerContext, renderInPortal, usePortalContainer } from '#renderer/kit/core/react/portal.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import type { ChangeDetails, CloseResult } from '#renderer/kit/core/types.ts'
import { openerOfEvent, parseModalMode } from './behaviors.ts'
import { popupContentAttrs, popupTriggerAttrs } from './popupAttributes.ts'
import { PopupController } from './popupController.ts'

interface Options {
  open?: boolean
  defaultOpen?: boolean
  onOpenChange?(open: boolean, details: ChangeDetails): void
  onOpenChangeComplete?(open: boolean): void
}

/** The smallest popup that the controller can drive from a component. */
const box = definePrimitive({
  name: 'box',
  options: { open: 'boolean', defaultOpen: 'boolean', onOpenChange: 'callback', onOpenChangeComplete: 'callback' },
  // A given `open` wins, even when it is false: `{ open: false, defaultOpen: true }` starts
  // closed, since `??` passes over only null and undefined.
  state: (options: Options) => {
    const open = options.open ?? options.defaultOpen ?? false
    return { open, mounted: open }
  },
  // Without `open` nothing is patched, so a later render can't overwrite what the trigger or
  // Escape has set.
  sync: ({ open }) => (open === undefined ? {} : { open }),
  api(ctx) {
    const set = createControlledSetter(ctx)
    // `close` refers to `popup` before that constant has its value, so it must not run while the
    // controller is still being built.
    const popup = PopupController({
      preset: 'dialog',
      store: ctx.store,
      owner: { component: ctx.label, id: ctx.id },
      trigger: () => ctx.element('trigger'),
      modal: () => parseModalMode(true),
      close(reason, { event, focus = true }) {
        popup.returnFocus(focus)
        set('open', false, { reason, event })
      },
      // The options are asked for at each call, not kept: one test supplies this callback only in
      // its second render.
      onOpenChangeComplete: (open: boolean, _result?: CloseResult) => ctx.options().onOpenChangeComplete?.(open),
    })
    const toggle = (event: Event) => {
      // The state is read before `set` changes it, and only a press that opens tells the
      // controller about its opener.
      if (!ctx.store.get().open) popup.opening(openerOfEvent(event), event)
      set('open', !ctx.store.get().open, { reason: 'trigger-press', event })
    }
    return { popup, toggle }
  },
  slots: (slot) => ({
    trigger: slot({
      attrs: (state, { id }) => popupTriggerAttrs(state, id, 'dialog'),
      press: ({ api }, event) => api.toggle(event),
    }),
    content: slot({
      role: 'dialog',
      // Follows `mounted` rather than `open`, so the element stays for its closing transition
      // after `open` has become false.
      present: ({ mounted }) => mounted,
      attrs: (state, { id }) => popupContentAttrs(state, id),
      bind: (el, { api }) =>
        api.popup.bind(el, { initialFocus: () => el.querySelector('input'), backdrop: () => null }),
    }),
  }),
})

const Box = createParts(box, { trigger: 'button', content: 'div' })

function Content({ children }: { children: ReactNode }) {
  useRootHandle(box)
  // The negative `tabIndex` lets the dialog itself take focus when it holds no input, as "Below"
  // must once its input is gone.
  return renderInPortal(
    <Box.Content className="box" tabIndex={-1}>
      {children}
    </Box.Content>,
    usePortalContainer(),
  )
}

let root: Root
let overlays: HTMLElement
/**
 * `flushSync` commits before returning, so tests can check some results without waiting. In
 * development, `StrictMode` also runs effects, their cleanup and the effects again on mount.
 */
const show = (node: ReactNode) =>
  flushSync(() =>
    root.render(
      <StrictMode>
        <PortalContainerContext value={overlays}>{node}</PortalContainerContext>
      </StrictMode>,
    ),
  )

beforeEach(() => {
  // The 40ms transition gives the popup a way in and out that takes time, so the ending state can
  // be observed.
  document.body.innerHTML = `<style>.box { transition: opacity 40ms } .box:is([data-starting-style], [data-ending-style]) { opacity: 0 }</style><main></main><aside></aside>`
  overlays = document.querySelector('aside')!
  root = createRoot(document.querySelector('main')!)
})
afterEach(() => {
  // Unmounting comes first, so that cleanups still find their elements in the document.
  flushSync(() => root.unmount())
  document.body.replaceChildren()
})

const view = (options: Options = {}) => (
  <Box.Root {...options}>
    <Box.Trigger>Open</Box.Trigger>
    <Content>
      <input aria-label="Name" />
    </Content>
  </Box.Root>
)

it('is rendered in the element for overlays while it is open, and until it has left', async () => {
  const told = vi.fn()
  show(view({ onOpenChangeComplete: told }))
  const trigger = page.getByRole('button', { name: 'Open' })
  expect(overlays.childElementCount).toBe(0)
  await trigger.click()
  const dialog = page.getByRole('dialog')
  await expect.element(dialog).toBeVisible()
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveFocus()
  expect(overlays.firstElementChild?.matches(':popover-open')).toBe(true)
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith(true))
  expect(document.querySelector('main')!.inert).toBe(true)
  await userEvent.keyboard('{Escape}')
  await expect.element(trigger).toHaveFocus()
  await vi.waitFor(() => expect(overlays.childElementCount).toBe(0))
  // Each call has one argument, so `[[true], [false]]` flattens to `[true, false]`: one report for
  // each direction, with no repeats.
  expect(told.mock.calls.flat()).toEqual([true, false])
})

it('opened and closed by the page goes the same way', async () => {
  const told = vi.fn()
  show(view({ open: false }))
  show(view({ open: true, onOpenChangeComplete: told }))
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith(true))
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveFocus()
  const leaving = overlays.firstElementChild!
  // On a busy machine it counts as open before a frame has shown it, and what nobody saw has no way out.
  await vi.waitFor(() => expect(getComputedStyle(leaving).opacity).toBe('1'))
  show(view({ open: false }))
  expect(leaving.hasAttribute('data-ending-style')).toBe(true)
  await vi.waitFor(() => expect(overlays.childElementCount).toBe(0))
  expect(document.querySelector('main')!.inert).toBe(false)
})

it('taken away while it is open, it gives the focus back: to the dialog below, then to where it was before', async () => {
  // Text identifies the focused element. If focus fell to the body, its text would include the
  // style sheet and match neither name.
  const focused = () => document.activeElement!.textContent
  const both = (below: boolean, above: ReactNode) => (
    <>
      <button type="button">Before</button>
      {below && (
        <Box.Root defaultOpen>
          <Content>Below{above}</Content>
        </Box.Root>
      )}
    </>
  )
  show(both(false, null))
  await page.getByRole('button', { name: 'Before' }).click()
  show(both(true, <input aria-label="Goes" />))
  await expect.element(page.getByRole('textbox', { name: 'Goes' })).toHaveFocus()
  await vi.waitFor(() => expect(document.querySelector('main')!.inert).toBe(true))
  // The focused "Goes" input is replaced by the upper dialog, so focus can't return to it later
  // and has to land on the lower dialog.
  show(both(true, view({ defaultOpen: true })))
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveFocus()
  show(both(true, null))
  await vi.waitFor(() => expect(focused()).toBe('Below'))
  show(both(false, null))
  await vi.waitFor(() => expect(focused()).toBe('Before'))
})

it('taken away while it is open, it leaves nothing behind', async () => {
  show(view({ defaultOpen: true }))
  await vi.waitFor(() => expect(document.querySelector('main')!.inert).toBe(true))
  show(null)
  // Read straight after the render, so both the inertness and the inline overflow must be undone
  // during the unmount itself.
  expect([document.querySelector('main')!.inert, document.documentElement.style.overflow]).toEqual([false, ''])
})

it('hidden with its part of the page, it comes back open', async () => {
  // A hidden `Activity` keeps its state but cleans up its effects, so `main` must be usable
  // meanwhile and the dialog must be set up again on return.
  const inside = (mode: 'visible' | 'hidden') => <Activity mode={mode}>{view({ defaultOpen: true })}</Activity>
  show(inside('visible'))
  await expect.element(page.getByRole('dialog')).toBeVisible()
  show(inside('hidden'))
  await expect.element(page.getByText('Open')).not.toBeVisible()
  expect(document.querySelector('main')!.inert).toBe(false)
  show(inside('visible'))
  await expect.element(page.getByRole('dialog')).toBeVisible()
  // Being visible isn't enough: the element must also be shown as a popover again, which puts it
  // back in the top layer.
  expect(overlays.firstElementChild?.matches(':popover-open')).toBe(true)
})
