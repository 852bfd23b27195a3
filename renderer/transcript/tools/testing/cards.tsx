/** For tests: cards on a real conversation with real commands, whose Engine the test speaks for. */
import { type ReactNode, useSyncExternalStore } from 'react'
import { converse } from '#renderer/foundation/thread/commands/testing/converse.ts'
import { buildReceipt } from '#renderer/foundation/thread/receipts.ts'
import type { ThreadCommands, ThreadView, ToolRow } from '#renderer/foundation/thread/types.ts'
import { threadView } from '#renderer/foundation/thread/view.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { PortalContainerContext } from '#renderer/kit/core/react/portal.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'

type Fields = Record<string, unknown>

export const one = (selector: string) => document.querySelector<HTMLElement>(selector)
/**
 * Joins the text of nested elements without spaces, which is why expected strings look run
 * together.
 */
export const textsOf = (selector: string) =>
  [...document.querySelectorAll(selector)].map(({ textContent }) => textContent)

/** A call that went well, unless `more` says otherwise. */
export function call(name: string, input: Fields = {}, more: Partial<EngineItem> = {}): EngineItem {
  // The fields of `more.metadata` come last, so a test can add an exit code and keep the tool's
  // name, or replace either.
  const metadata = { tool_name: name, tool_input: JSON.stringify(input), ...more.metadata }
  // `metadata` must follow `...more`, which would otherwise put its own, unmerged metadata in
  // place. The id is the name: two calls of one tool in a card need different ids through `more`,
  // since rows are keyed by them.
  return { id: name, turn_id: 't1', kind: 'tool_call', status: 'completed', summary: '', ...more, metadata }
}

export const rowOf = (item: EngineItem): ToolRow => ({ kind: 'tool', id: item.id, item, receipt: buildReceipt(item) })

type Talk = ReturnType<typeof converse>
type Draw = (view: ThreadView, commands: ThreadCommands) => ReactNode

/**
 * Subscribes to the talk's store, so what the test makes the Engine say is drawn without another
 * `show`.
 */
const Cards = ({ talk: { store, commands }, draw }: { talk: Talk; draw: Draw }) =>
  draw(threadView(useSyncExternalStore(store.subscribe, store.getState)), commands)

export function showCards(draw: Draw, options?: Parameters<typeof converse>[0]) {
  const talk = converse(options)
  talk.begin()
  const cards = (
    <PortalContainerContext value={document.body}>
      <Cards talk={talk} draw={draw} />
    </PortalContainerContext>
  )
  const { show } = showInWindow(cards)
  return {
    ...talk,
    // Read at the time of asking, so it includes what was sent after the cards were drawn.
    bodies: () => talk.sent.map(({ body }) => body),
    /** As when the cards scroll out of view and back. */
    redraw() {
      // Taking the cards away first makes them lose their component state and mount anew; showing
      // the same element again would leave them as they are. The talk itself lives on outside.
      show(null)
      show(cards)
    },
  }
}
