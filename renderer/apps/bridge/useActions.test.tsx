import { expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { PluginAction } from '#core/plugins/messages.ts'
import { useLayout } from '#renderer/foundation/state/contexts.ts'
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
    </>
  )
}

it('moves nothing for a plugin while somebody writes', async () => {
  const { element } = showInWindow(<Plugin />)
  const button = element.querySelector('button')!
  const before = button.textContent
  await userEvent.type(element.querySelector('textarea')!, 'ab')
  expect(button.textContent).toBe(before)
  await userEvent.click(button)
  await expect.poll(() => button.textContent).not.toBe(before)
})
