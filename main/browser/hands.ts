/** Whose turn it is in a page: while the person types or clicks there, it is theirs. */
import type { ViewInput } from '#core/bridge/viewApi.ts'
import { type Clock, pause } from '#core/clock.ts'
import { dismissDialogs, isDialog } from './dialogs.ts'
import type { Tab } from './tab.ts'

/** What a page waits for, that only the person can do: an answer, or a step in its developer tools. */
export function waitsFor({ questions, view }: Tab): 'answer' | 'step' | null {
  if (questions.some(isDialog)) return 'answer'
  return view?.developerTools.holding ? 'step' : null
}

const theirsFor = 3_000
const patience = 20_000

export const isTheirs = (tab: Tab, clock: Clock) => clock.elapsed() - tab.touched < theirsFor

/** Where this leads is where the person goes. What the page does then is no surprise. */
function follow(tab: Tab) {
  tab.personal = true
  tab.dialogs = tab.giving.untouched = 0
  tab.giving.refused = false
}

/** Somebody takes the tab elsewhere, or has its page come anew. */
export function lead(tab: Tab, personal: boolean) {
  // Who was about to ask something doesn't ask again on the way out.
  if (dismissDialogs(tab)) tab.silent = true
  if (personal) follow(tab)
  else tab.personal = false
}

export function noteTouch(tab: Tab, input: ViewInput, clock: Clock) {
  const acts = input.kind === 'pointer' ? input.type !== 'move' : input.kind !== 'focus' && input.kind !== 'wheel'
  if (!acts) return
  tab.touched = clock.elapsed()
  follow(tab)
  const plain = input.kind === 'key' && !input.ctrlKey && !input.metaKey && [...input.key].length === 1
  const pasted = input.kind === 'key' && (input.ctrlKey || input.metaKey) && input.key.toLowerCase() === 'v'
  if (plain || pasted || input.kind === 'text' || input.kind === 'composing') tab.typed = true
}

/** Waits until the person has left the page alone; false when they go on and on. */
export async function untilFree(tab: Tab, clock: Clock): Promise<boolean> {
  const end = clock.elapsed() + patience
  while (isTheirs(tab, clock)) {
    if (clock.elapsed() >= end) return false
    await pause(clock, Math.max(1, Math.min(tab.touched + theirsFor, end) - clock.elapsed()))
  }
  return true
}
