/*
 * Builds a small fold from a primitive definition, turns it into React parts and works it in the
 * browser with mouse and keyboard. A press on the trigger goes through `api.toggle` to the setter,
 * and the slots derive their attributes from the state. The test reads those attributes and what
 * the callback heard.
 */
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { expect, it, vi } from 'vitest'
import { definePrimitive } from './parts/definition.ts'
import { createParts } from './react/createParts.ts'
import { createControlledSetter } from './state/change.ts'
import type { ChangeDetails } from './types.ts'

// The example at the head of types.ts, word for word.
interface FoldOptions {
  open?: boolean
  defaultOpen?: boolean
  onOpenChange?(open: boolean, details: ChangeDetails): void
}

const fold = definePrimitive({
  name: 'fold',
  options: { open: 'boolean', defaultOpen: 'boolean', onOpenChange: 'callback' },
  // A given `open` wins over `defaultOpen`, even when it is false; with neither, the fold starts
  // closed.
  state: (options: FoldOptions) => ({ open: options.open ?? options.defaultOpen ?? false }),
  // Without `open` nothing is handed over, so an uncontrolled fold keeps its own state.
  sync: (options) => (options.open === undefined ? {} : { open: options.open }),
  api(ctx) {
    const set = createControlledSetter(ctx)
    // The event goes along so that the change can say where it came from.
    return { toggle: (event?: Event) => set('open', !ctx.store.get().open, { reason: 'press', event }) }
  },
  slots: (slot) => ({
    trigger: slot({
      attrs: (state, { id }) => ({ 'aria-expanded': String(state.open), 'aria-controls': `${id}-panel` }),
      press: ({ api }, event) => api.toggle(event),
    }),
    panel: slot({
      // `hidden` hides by its mere presence, even as `false`, so the open state needs null.
      attrs: (state, { id }) => ({ id: `${id}-panel`, hidden: state.open ? null : '' }),
    }),
  }),
})

const Fold = createParts(fold, { trigger: 'button', panel: 'div' })

it('opens and closes, and says who did it', async () => {
  const heard = vi.fn()
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  root.render(
    <StrictMode>
      <Fold.Root onOpenChange={heard}>
        <Fold.Trigger>Details</Fold.Trigger>
        <Fold.Panel>Inside</Fold.Panel>
      </Fold.Root>
    </StrictMode>,
  )
  const trigger = page.getByRole('button', { name: 'Details' })
  await expect.element(trigger).toHaveAttribute('aria-expanded', 'false')
  await expect.element(page.getByText('Inside')).not.toBeVisible()
  await trigger.click()
  await expect.element(page.getByText('Inside')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Inside')).not.toBeVisible()
  // Exactly one call for each press, also under `StrictMode`.
  expect(heard.mock.calls.map(([open, details]) => [open, details.source])).toEqual([
    [true, 'mouse'],
    [false, 'keyboard'],
  ])
  root.unmount()
})
