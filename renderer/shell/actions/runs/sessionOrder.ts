/** Going from conversation to conversation in the order in which the person sees them. */
import { offeredConversations } from '#renderer/shell/actions/offered.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'

function sessionOrder({ app }: CommandContext): string[] {
  const rows = document.querySelectorAll<HTMLElement>('[data-sessions] [data-session-id]')
  const shown = new Set([...rows].map(({ dataset }) => dataset.sessionId!))
  return shown.size > 0 ? [...shown] : offeredConversations(app).map(({ id }) => id)
}

function openForWriting({ app, s }: CommandContext, id: string | undefined) {
  if (id === undefined) return
  app.open(id)
  s.focusComposer()
}

/** The first has the number 1. */
export const openNthSession = (context: CommandContext, number: number): void =>
  openForWriting(context, sessionOrder(context)[number - 1])

export function stepSession(context: CommandContext, direction: 1 | -1): void {
  const order = sessionOrder(context)
  if (order.length < 2) return
  const at = order.indexOf(context.app.activeId ?? '')
  const end = direction === 1 ? 0 : -1
  openForWriting(context, order.at(at === -1 ? end : (at + direction) % order.length))
}
