/*
 * Runs plugin actions in a browser window and checks what they change around the person: the panel
 * shown, the toasts left and the sidebar. Each small component takes its action function for the
 * plugin `notes` and calls it from a button or a field. The tests press or type there, then read
 * the shared stores or the page.
 */
import { expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { PluginAction } from '#core/plugins/messages.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { useLayout } from '#renderer/foundation/state/contexts.ts'
import { ForeignFrame } from '#renderer/kit/foreign/ForeignFrame.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { CustomizeSlot } from '#renderer/shell/slots.ts'
import { CustomizeOverlayStore, openCustomize } from '#renderer/shell/stores/customize.ts'
import { WorkPaneStore } from '#renderer/shell/stores/workPane.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { usePluginActions } from './useActions.ts'

const toggle: PluginAction = { kind: 'command', command: 'sidebar.toggle' }

function Plugin() {
  const act = usePluginActions('notes', () => {})
  const isOpen = useLayout(({ leftOpen }) => leftOpen)
  return (
    <>
      <textarea onInput={() => act(toggle)} />
      <button type="button" onClick={() => act(toggle)}>
        {String(isOpen)}
      </button>
      <ForeignFrame title="Another" shows={{ document: '' }} />
      <button type="button" data-away="" onClick={() => act(toggle, false)} />
    </>
  )
}

function Opener() {
  const act = usePluginActions('notes', () => {})
  return (
    <button type="button" onClick={() => act({ kind: 'command', command: 'panel.open', args: ['today'] })}>
      Open
    </button>
  )
}

function Talkative() {
  const act = usePluginActions('notes', () => {})
  const toasts = useToastManager()
  function talk() {
    toasts.add({ title: 'Deleted' })
    act({ kind: 'notify', level: 'error', title: 'Line 0', message: 'First' })
    for (let line = 1; line < 10; line++) act({ kind: 'notify', level: 'info', title: `Line ${line}` })
  }
  return (
    <button type="button" onClick={talk}>
      Talk
    </button>
  )
}

it('shows the panel that a plugin opens, whatever covers the conversation', async () => {
  fill(CustomizeSlot, () => null)
  const { element } = showInWindow(<Opener />)
  openCustomize()
  await userEvent.click(element.querySelector('button')!)
  expect(CustomizeOverlayStore.getState().open).toBe(false)
  // `today` is neither a conversation pane nor another plugin's id here, so it counts as a part of
  // the asking plugin, whose own panel is chosen.
  expect(WorkPaneStore.getState().pluginPanel).toBe('notes')
})

it('pushes away nothing that others say, however much a plugin says', async () => {
  const { element } = showInWindow(<Talkative />)
  const toasts = () => [...document.querySelectorAll('[data-toast]')].map(({ textContent }) => textContent)
  await userEvent.click(element.querySelector('button')!)
  await expect.poll(toasts).toEqual(['Line 9', 'Deleted'])
})

it('moves nothing for a plugin while somebody writes', async () => {
  const { element } = showInWindow(<Plugin />)
  const button = element.querySelector('button')!
  const before = button.textContent
  await userEvent.type(element.querySelector('textarea')!, 'ab')
  expect(button.textContent).toBe(before)
  element.querySelector('iframe')!.focus()
  // With the focus in a frame, `false` marks a request from outside that frame, which is refused.
  // A scripted click leaves the focus there; a real press would move it.
  element.querySelector<HTMLElement>('[data-away]')!.click()
  expect(button.textContent).toBe(before)
  // A real press moves the focus to a button where no key was pressed, so nobody counts as writing
  // and the toggle goes through.
  await userEvent.click(button)
  await expect.poll(() => button.textContent).not.toBe(before)
})
