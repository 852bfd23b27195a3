import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { fill } from '#renderer/foundation/slots.ts'
import { PlacesStore, usePlaces } from '#renderer/foundation/cloud/stores.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { showPanel } from '#renderer/panes/panel/testing/panel.tsx'
import { useCommandContext } from '#renderer/shell/actions/commandContext.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import { ConversationSlot } from '#renderer/shell/slots.ts'
import { placementActions } from './actions.ts'

let context: CommandContext
fill(ConversationSlot, () => {
  // Taken anew on each drawing, so the test runs the command with the latest context.
  context = useCommandContext()
  usePlaces(({ cloud }) => cloud)
  return (
    <main data-conversation="">
      <textarea aria-label="Message" />
    </main>
  )
})

it.each([1400, 700])('the command opens the sheet, and it stays, in a window %i wide', async (width) => {
  await showPanel({
    width,
    state: hostState({}, 'ada'),
    answers: {
      'GET /api/computers': { computers: [] },
      'GET /api/environments': {
        placement: { available: true },
        environments: [
          { id: 'e', kind: 'environment', label: 'Harbour', revision: 1, actions: { save: { allowed: true } } },
        ],
      },
      'POST /v1/placements/quote': { seconds: 20, moves: { pendingApprovals: 0 } },
    },
  })
  // The command reads the places at the moment it runs. With no environments there yet, it would
  // open the sheet for a new one.
  await expect.poll(() => PlacesStore.getState().placement).toBe(true)
  // Puts the focus outside the sheet first, so the last check shows that it moved.
  await page.getByRole('textbox', { name: 'Message' }).click()
  void placementActions.find(({ id }) => id === 'placement.continue')?.run?.(context, { kind: 'app' })
  const sheet = page.getByRole('dialog', { name: 'Continue in the cloud' })
  await expect.element(sheet.getByRole('button', { name: 'Continue in the cloud' })).toBeEnabled()
  // A panel that lies over the window looks for the focus a frame after it has opened.
  for (const _ of [1, 2]) await new Promise(requestAnimationFrame)
  expect(sheet.element().contains(document.activeElement)).toBe(true)
})
