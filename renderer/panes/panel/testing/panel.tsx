/** For tests of panes: a window with a conversation open, and the right panel beside it. */
import '#core/look/index.css'
import { expect, onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { viewKeys, viewScope } from '#renderer/foundation/state/layout/viewScope.ts'
import { createWorld, hostState, message } from '#renderer/foundation/state/testing/world.ts'
import '#renderer/panes/panel/register.ts'
import type { Pane, PaneProps } from '#renderer/panes/panel/pane.ts'
import { panes } from '#renderer/panes/panel/panes.ts'
// Usually fetched when it is needed. No test has to wait for that.
import '#renderer/panes/panel/RightPanel.tsx'
import { Shell } from '#renderer/shell/frame/Shell.tsx'
import '#renderer/shell/register.ts'
import { closeWorkPaneDetail, setFollowAgent } from '#renderer/shell/stores/workPane.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'

type Fields = Record<string, unknown>

interface Options extends Pick<NonNullable<Parameters<typeof showInWindow>[1]>, 'state' | 'host'> {
  /** What the Engine says: by "GET /v1/…", with {id} for the conversation. */
  answers?: Readonly<Record<string, unknown>>
  /** Panes that are there for this test. */
  panes?: Partial<Record<Pane, (props: PaneProps) => React.ReactNode>>
  width?: number
  listing?: Fields
}

export const one = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)
/**
 * The assertion only quiets the compiler: where no such tab is drawn, this is null at run time.
 */
export const tab = (name: string) => one(`[data-pane-tab="${name}"]`)!

/**
 * Prepares everything before the window is drawn: the viewport, a world with one finished turn,
 * its answers, the panes and the preferences. Has to be called inside a running test, since the
 * cleanup hangs on onTestFinished.
 */
export async function showPanel(options: Options = {}) {
  const { answers = {}, width = 1400, state = hostState(), host = {}, listing = {} } = options
  await page.viewport(width, 900)
  const id = `thr_${crypto.randomUUID()}`
  const world = createWorld()
  const items = [message('ask', 'Why so slow?'), message('reply', 'It waits.', { kind: 'agent_message' })]
  world.thread(id, listing, items).turns.push({ id: 'turn', thread_id: id, status: 'completed' })
  // A line such as "GET /v1/threads/thr_1/items?limit=5" is looked up as "GET
  // /v1/threads/{id}/items": the id becomes a placeholder and the query is cut off. A key that is
  // present answers even when its value is null; without one the result is undefined.
  world.answer = (line) => {
    const [name = ''] = line.replace(id, '{id}').split('?')
    // Approvals are an empty list unless the test brings its own.
    if (name === 'GET /v1/approvals' && !answers[name]) return ok([])
    return Object.hasOwn(answers, name) ? ok(answers[name]) : undefined
  }
  // Each part is wrapped as a loader that resolves to a module with a default export, the shape a
  // dynamic import has.
  const own = Object.entries(options.panes ?? {}).map(([name, Part]) => [name, async () => ({ default: Part })])
  const before = { ...panes }
  Object.assign(panes, Object.fromEntries(own))
  onTestFinished(() => {
    // Object.assign puts replaced panes back but cannot remove added ones, so the test's own go
    // first.
    for (const [name] of own) delete panes[name as Pane]
    Object.assign(panes, before)
    closeWorkPaneDetail()
    setFollowAgent(false)
  })

  const keys = viewKeys(viewScope(state.workspace, state.account.person?.id ?? null))
  // Written ahead of showInWindow, so the first drawing can already find this conversation active
  // and the panel open.
  writePref(keys.active, id)
  writePref(keys.right, '1')
  const window = showInWindow(<Shell />, { world, state, host })
  await world.settle()
  // Only from 1200 on is a tab waited for: 1400 waits, 700 returns without looking.
  if (width >= 1200) await expect.poll(() => one('[data-right-panel] [data-pane-tab]')).not.toBeNull()

  const say = (event: string, payload: Fields, more: Fields = {}) =>
    world.tell(id, event, payload, { turn_id: 'next', ...more })
  const turn = (status: string) => ({
    turn: { id: 'next', thread_id: id, status, started_at: new Date().toISOString() },
  })
  return {
    ...{ ...window, id, say },
    start: () => say('turn.started', turn('in_progress')),
    end: () => say('turn.completed', turn('completed')),
    /** The agent begins a step of its work. */
    call(item: string, fields: Fields) {
      // The given fields come last and replace the defaults, for example a status of completed.
      const all = { id: item, turn_id: 'next', kind: 'tool_call', status: 'in_progress', summary: '', ...fields }
      say('item.started', { item: all }, { item_id: item })
    },
  }
}
