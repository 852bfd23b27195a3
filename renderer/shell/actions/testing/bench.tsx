/** For tests: a window with three conversations, as little of a sidebar and a composer as commands need, and their keys. */
import { type ReactNode, useEffect } from 'react'
import { expect, onTestFinished, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { createSignal } from '#core/signal.ts'
import { setActiveComposer } from '#renderer/foundation/kept/composer.ts'
import { useLayout } from '#renderer/foundation/state/contexts.ts'
import { createWorld, hostState, message } from '#renderer/foundation/state/testing/world.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { useCommandContext } from '#renderer/shell/actions/commandContext.ts'
import { registerActionHandler } from '#renderer/shell/actions/handlers.ts'
import { ROW_ACTIONS } from '#renderer/shell/actions/rowCommands.ts'
import { setShortcutOverrides } from '#renderer/shell/actions/shortcuts/overrides.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import { KeyboardHost } from '#renderer/shell/keyboard/KeyboardHost.tsx'
import { PaletteOverlayStore } from '#renderer/shell/stores/palette.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'

/**
 * It holds bold marks, an underscore and a line break, so its raw Markdown and its plain words are
 * different strings. It is the text of the last message of conversation `a`.
 */
export const REPLY = 'Use **my_var**.\nThen stop.'

/** Not the order of the window's own list, which is c, b, a. */
const shownOrder = ['b', 'a', 'c']

/**
 * Stands in for the sidebar. It takes over every command in `ROW_ACTIONS` while it is mounted and
 * only notes down what was asked. Frame draws it while the left panel is open, so closing that
 * panel takes both the rows and these handlers away.
 */
function List({ asked }: { asked: string[] }) {
  useEffect(() => {
    // An entry is the action, the row's id and the synthetic flag, joined by spaces. A call
    // without a payload is still noted, as the action followed by "undefined undefined".
    const ends = [...ROW_ACTIONS].map((action) =>
      registerActionHandler(action, (payload) => asked.push(`${action} ${payload?.id} ${payload?.synthetic}`)),
    )
    // Without this, a list that has left the screen would go on answering row commands, and a list
    // opened again would register a second set.
    return () => {
      for (const end of ends) end()
    }
  }, [asked])
  return (
    <nav data-sidebar data-sessions>
      {shownOrder.map((id) => (
        <ActionContextMenu key={id} target={{ kind: 'conversation', ids: [id] }} name={`About ${id}`}>
          <button type="button" data-row-id={id} data-session-id={id}>
            Row {id}
          </button>
        </ActionContextMenu>
      ))}
    </nav>
  )
}

/**
 * The smallest shell around the commands. It hands its command context out on every draw, which is
 * how code outside React gets hold of it.
 */
function Frame({
  asked,
  onDraw,
  children,
}: {
  asked: string[]
  onDraw(context: CommandContext): void
  children: ReactNode
}) {
  // The context comes from a hook, so it can only be read while a component draws. Passing it on
  // at each draw keeps the caller's copy that of the latest draw.
  onDraw(useCommandContext())
  return (
    <div data-shell>
      {useLayout(({ leftOpen }) => leftOpen) && <List asked={asked} />}
      <div data-composer>
        <textarea aria-label="Message" />
      </div>
      {children}
      <KeyboardHost />
    </div>
  )
}

/** Conversation `a` has two turns; `b` has something unread. Answers once they are listed. */
export async function showBench(children?: ReactNode, host: Partial<HostApi> = {}) {
  const world = createWorld()
  world.thread('a', { title: 'Fix: login form (#12)' }, [
    message('ask-1', 'First *wish*', { turn_id: 'turn-1' }),
    message('reply-1', 'Done.', { turn_id: 'turn-1', kind: 'agent_message' }),
    message('ask-2', 'Second wish', { turn_id: 'turn-2' }),
    message('reply-2', REPLY, { turn_id: 'turn-2', kind: 'agent_message' }),
  ])
  world.thread('b', { unread: true }, [message('ask', 'Hello')])
  world.thread('c')

  // Set by the first draw, through `onDraw`. TypeScript can't follow an assignment inside a
  // callback, hence the `!` at the first direct use below.
  let context: CommandContext
  const [asked, inserted, copied]: [string[], string[], string[]] = [[], [], []]
  // Plays the host's own menu: the window listens through `onRunAction`, and `chooseInHostMenu` is
  // the other end. A caller that passes its own `onRunAction` in `host` replaces this one, as
  // `host` is spread last.
  const menu = createSignal<[string]>()
  const onDraw = (drawn: CommandContext) => {
    context = drawn
  }
  await page.viewport(1280, 800)
  const options = { world, host: { onRunAction: menu.on, ...host } }
  const { tell } = showInWindow(<Frame {...{ asked, onDraw, children }} />, options)

  const field = document.querySelector('textarea')!
  // `insert` only records the text. The textarea keeps its value, so tests look at `inserted` and
  // not at the field.
  setActiveComposer({ focus: () => field.focus(), insert: (text) => inserted.push(text) })
  // A spy without a replacement: toasts really appear, and the results it keeps are needed to
  // close them afterwards.
  const toasts = vi.spyOn(pageToasts, 'add')
  // What counts as copied is the value of the focused element at the moment of the command. `push`
  // answers the new length, 1 for the first copy, so `onCopy() > 0` is true and `execCommand`
  // reports success.
  const onCopy = () => copied.push((document.activeElement as HTMLTextAreaElement).value)
  const copying = vi.spyOn(document, 'execCommand').mockImplementation(() => onCopy() > 0)
  // The composer, the shortcuts, the palette store and the toasts live in modules and outlast a
  // test, so each is put back here. The toasts are closed before `mockRestore`, because the loop
  // reads the results that the spy recorded.
  onTestFinished(() => {
    setActiveComposer(null)
    setShortcutOverrides({})
    PaletteOverlayStore.setState(PaletteOverlayStore.getInitialState())
    for (const { value } of toasts.mock.results) pageToasts.close(value)
    toasts.mockRestore()
    copying.mockRestore()
  })

  // Lets the world settle before every single read, so an answer still on its way can arrive
  // between two tries. It gives back a poll, which does its work only when a matcher on it is
  // awaited.
  const until = (read: () => unknown): ReturnType<typeof expect.poll> => expect.poll(() => world.settle().then(read))
  await until(() => context.app.conversations.length).toBe(3)
  // The rows exist only while the left panel is open. Waiting for the sidebar means that `row`
  // finds them as soon as the bench is handed over.
  context!.layout.setLeft(true)
  await until(() => document.querySelector('[data-sidebar]')).not.toBeNull()

  return {
    ...{ world, field, until, asked, inserted, copied },
    // A function, because each draw replaces the context. A plain property would stay at the one
    // from this moment.
    context: () => context,
    said: () => toasts.mock.calls.map(([{ title }]) => title),
    chooseInHostMenu: menu.tell,
    /** The host shows another folder in the window. */
    goTo(folder: string) {
      // The world changes folder first, so it already stands in the new one when the window hears
      // of it.
      world.folder = folder
      tell(hostState({ workspace: folder }))
    },
    // The `!` is a promise to the compiler only: with the left panel closed, or for an unknown id,
    // this is null.
    row: (id: string) => document.querySelector<HTMLElement>(`[data-row-id="${id}"]`)!,
    async open(id: string) {
      context.app.open(id)
      // Both parts matter. When `b` is opened while `a` is on screen and hydrated, a look at
      // `hydrated` alone would pass at once, on `a`.
      await until(() => context.conversation?.id === id && context.conversation.state.hydrated).toBe(true)
    },
    async beginTurn(id: string) {
      world.tell(id, 'turn.started', { turn: { id: 'turn', thread_id: id, status: 'in_progress' } })
      await until(() => context.app.conversations.find((row) => row.id === id)?.row.state).toBe('running')
    },
  }
}
