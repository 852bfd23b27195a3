/*
 * Checks the command bar in a browser page, with real clicks and events, and the file drag store
 * by direct calls. The bar is drawn with canTerminal fixed where only the bar matters, and through
 * useCanOpenTerminalHere where the layout decides. What a test replaces, the copy command or the
 * pane slot, it puts back through onTestFinished, so that later tests don't meet it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { hasWorkPane } from '#renderer/content/slots.ts'
import { setInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { SHOW_TERMINAL_EVENT } from '#renderer/foundation/routes/navigation.ts'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { takePendingShellCommand } from '#renderer/shell/stores/shellCommand.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { SetupCommandBar } from './SetupCommandBar.tsx'
import { useCanOpenTerminalHere } from './useCanOpenTerminalHere.ts'
import { clearWorkspaceFileDrag, readWorkspaceFileDrag, setWorkspaceFileDrag } from './workspaceFileDrag.ts'

const setup = { command: 'gh auth login', kind: 'login' } as const
const button = (name: string) => page.getByRole('button', { name })
const BarHere = () => <SetupCommandBar setup={setup} canTerminal={useCanOpenTerminalHere()} />

test('the bar says "Copied" only of a copy that worked, and only for a moment', async () => {
  // The first copy fails and later ones succeed, so the first click must leave the label as it was
  // and the second must change it.
  const copy = vi.spyOn(document, 'execCommand').mockReturnValueOnce(false).mockReturnValue(true)
  onTestFinished(() => copy.mockRestore())
  const { element } = showInWindow(<SetupCommandBar setup={setup} canTerminal={false} />)
  holdTimers()
  await button('Copy sign-in command').click()
  expect(element.querySelector('[data-copied], [data-refusal-terminal]')).toBeNull()
  await button('Copy sign-in command').click()
  await expect.element(button('Copied')).toBeVisible()
  await expect.element(button('Copy sign-in command')).toBeVisible()
})

test('the command waits for the terminal before that is asked to show', async () => {
  // Listening starts before the click, and the command is taken inside the listener: had the event
  // come before the handover, the promise would not resolve to the command.
  const taken = new Promise((take) =>
    addEventListener(SHOW_TERMINAL_EVENT, () => take(takePendingShellCommand()), { once: true }),
  )
  showInWindow(<SetupCommandBar setup={setup} canTerminal />)
  await button('Sign in in the terminal').click()
  expect(await taken).toBe('gh auth login')
})

test('a layout without a terminal is offered none', async () => {
  fill(hasWorkPane, () => true)
  onTestFinished(() => fill(hasWorkPane, () => false))
  showInWindow(<BarHere />, { host: { terminal: {} } as Partial<HostApi> })
  await expect.element(button('Sign in in the terminal')).toBeVisible()
  setInterfaceLayout('knowledge')
  await expect.element(button('Sign in in the terminal')).not.toBeInTheDocument()
})

test('a dragged file arrives only from the drag under way, in its own conversation', () => {
  // Both drags belong to conversation a, but the store holds one drag at a time. The second
  // replaces the first, so the token in the earlier DataTransfer no longer matches and reads as
  // null.
  const [earlier, now] = [new DataTransfer(), new DataTransfer()]
  setWorkspaceFileDrag(earlier, 'a', 'old.ts')
  setWorkspaceFileDrag(now, 'a', 'new.ts')
  const dropped = [
    readWorkspaceFileDrag(now, 'a'),
    readWorkspaceFileDrag(now, 'b'),
    readWorkspaceFileDrag(earlier, 'a'),
  ]
  clearWorkspaceFileDrag()
  expect([...dropped, readWorkspaceFileDrag(now, 'a')]).toEqual(['new.ts', null, null, null])
})
