/** For tests: the middle of the window, with one conversation open that no other test has. */
import '#core/look/index.css'
import { expect } from 'vitest'
import { ConversationMain } from '#renderer/composer/view/ConversationMain.tsx'
import { LateConversation } from '#renderer/composer/view/ConversationView.tsx'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { viewKeys, viewScope } from '#renderer/foundation/state/layout/viewScope.ts'
import { createWorld, hostState, message, type World } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'

type Fields = Record<string, unknown>

export const one = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)
export const textOf = (selector: string) => one(selector)?.textContent ?? null
/**
 * The assertion only quiets the type: without a composer on the page this is null.
 */
export const field = () => one<HTMLTextAreaElement>('[data-composer] textarea')!

interface Options extends Pick<NonNullable<Parameters<typeof showInWindow>[1]>, 'state' | 'host'> {
  listing?: Fields
  /**
   * Runs once the thread and its finished turn are there, but before the window is shown.
   */
  prepare?(world: World, id: string): void
}

/** As a window that remembers the conversation from last time. */
export async function beginView({ listing = {}, prepare, state = hostState(), host = {} }: Options = {}) {
  await LateConversation.load()
  // A fresh id for each call keeps what is stored by conversation apart between tests.
  const id = `thr_${crypto.randomUUID()}`
  const world = createWorld()
  const items = [message('ask', 'Why so slow?'), message('reply', 'It waits.', { kind: 'agent_message' })]
  const { turns } = world.thread(id, listing, items)
  turns.push({ id: 'turn', thread_id: id, status: 'completed' })
  prepare?.(world, id)
  // This makes the window open the conversation, so it must be written before the window is shown,
  // and under the scope of the same `state` that the window gets.
  writePref(viewKeys(viewScope(state.workspace, state.account.person?.id ?? null)).active, id)
  const middle = (
    <div style={{ height: '100vh' }}>
      <ConversationMain />
    </div>
  )
  const window = showInWindow(middle, { world, state, host })

  // Events belong to the turn "next" unless `more` names another.
  const say = (event: string, payload: Fields, more: Fields = {}) =>
    world.tell(id, event, payload, { turn_id: 'next', ...more })
  /** Whoever reads the conversation anew finds the turn there, too. */
  function tellTurn(event: string, status: string) {
    // The second place is overwritten each time, so `end` replaces the turn that `start` put
    // there. It is written before the event is told.
    turns[1] = { id: 'next', thread_id: id, status, started_at: new Date().toISOString() }
    say(event, { turn: turns[1] })
  }
  // `id` and `say` come after the window's own fields and win over any of the same name.
  return {
    ...window,
    ...{ id, say },
    start: () => tellTurn('turn.started', 'in_progress'),
    end: (status = 'completed') => tellTurn('turn.completed', status),
    askApproval: (approval_id: string, command: string) =>
      say('approval.required', { approval_id, tool_name: 'exec_shell', input: { command } }),
  }
}

/**
 * Waits until the stored reply can be read on the page. `beginView` returns earlier, for a test
 * that wants to see what comes before.
 */
export async function showView(options?: Options) {
  const view = await beginView(options)
  await view.world.settle()
  await expect.poll(() => textOf('main')).toContain('It waits.')
  return view
}
