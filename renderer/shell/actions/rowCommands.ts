/** Renaming, archiving and deleting happen in the list of conversations: it has the field, the question and the undo. */
import { press } from '#renderer/shell/keyboard/syntheticPress.ts'
import { hasActionHandler, runActionHandlers } from './handlers.ts'
import type { ActionId } from './order.ts'
import type { CommandContext } from './types.ts'

export const ROW_ACTIONS: ReadonlySet<ActionId> = new Set<ActionId>([
  'conversation.rename',
  'conversation.archive',
  'conversation.delete',
])

/** The conversation whose row has the focus: the row itself, its own button, or the field for its title. */
export const focusedRowId = (): string | null =>
  document.activeElement?.closest<HTMLElement>('[data-sidebar] [data-session-id]')?.dataset.sessionId ?? null

const findRow = (id: string) =>
  [...document.querySelectorAll<HTMLElement>('[data-sidebar] [data-row-id]')].find((row) => row.dataset.rowId === id)

const nextFrame = () => new Promise((done) => requestAnimationFrame(done))

/** A list that isn't there after so many frames won't come. */
const mostFrames = 60

/** Opens the sidebar, and waits until its list listens for the action. */
export async function showSessionList({ layout }: CommandContext, actionId: string): Promise<void> {
  layout.setLeft(true)
  for (let frame = 0; frame < mostFrames; frame++) {
    await nextFrame()
    if (hasActionHandler(actionId)) break
  }
  // A drawer takes the focus when it opens: let it, before a field or a question does.
  await nextFrame()
}

/** `action` is an action's id, or else a chord that the row listens for. */
export async function viaRow(context: CommandContext, id: string, action: string): Promise<boolean> {
  if (!context.layout.leftOpen) await showSessionList(context, action)
  const row = findRow(id)
  if (!row && id !== context.app.activeId) return false

  if (row) row.focus()
  else if (document.activeElement instanceof HTMLElement) document.activeElement.blur()

  if (action.includes('.')) return runActionHandlers(action, { id, synthetic: true })
  press(action)
  return true
}
