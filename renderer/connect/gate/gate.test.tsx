import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { NeedsEngine } from './NeedsEngine.tsx'

const engine = (state: string, more = {}) => ({ ...hostState().engine, state, ...more }) as HostState['engine']

function show(host: HostState, { settled = true, ...api }: Partial<HostApi> & { settled?: boolean } = {}) {
  return showInWindow(
    <div data-gate="">
      <NeedsEngine
        host={host}
        api={api as HostApi}
        ready={host.engine.state === 'ready'}
        settled={settled}
        folderNotice="Open a folder."
        elsewhereNotice="Not here."
        heading={<h1>Skills</h1>}
      >
        <p>Content</p>
      </NeedsEngine>
    </div>,
  )
}

const words = () =>
  [...document.querySelectorAll('[data-gate] :is(h1, p, button, [data-state])')].map((part) => part.textContent)

/** They come by themselves, a little later. */
const details = ['Connection details', 'Copy diagnostics']

test.each([
  ['ready', hostState(), ['Content']],
  [
    'unavailable',
    hostState({ engine: engine('unavailable', { message: 'Out of memory.' }) }),
    ['Out of memory.', 'Try again', ...details],
  ],
  [
    'unavailable without a folder',
    hostState({ workspace: null, engine: engine('unavailable', { folder: true }) }),
    ['Ridavuz can’t work in this folder right now. Try again.', 'Choose another folder', ...details],
  ],
  ['starting', hostState({ engine: engine('starting') }), ['Starting']],
  ['stopped', hostState({ engine: engine('stopped') }), ['Reconnecting']],
  ['no folder', hostState({ workspace: null, engine: engine('stopped') }), ['Open a folder.', 'Choose folder']],
  [
    'no folder, but a scratch one',
    hostState({ workspace: null, scratchFolder: '/s', engine: engine('stopped') }),
    ['Open a folder.', 'Start without a folder', 'Choose folder'],
  ],
])('%s: says so, and offers what can help', async (state, host, said) => {
  show(host)
  await expect.poll(words).toEqual(state === 'ready' ? said : ['Skills', ...said])
})

test('what has not been read yet has room, and no heading', async () => {
  show(hostState(), { settled: false })
  await expect.element(page.getByRole('status', { name: 'Loading settings…' })).toHaveAttribute('aria-busy', 'true')
  expect(words()).toEqual([])
})

test('a way that fails says so, and can be tried again', async () => {
  const reload = vi.fn(async () => {
    throw new Error('Busy')
  })
  show(hostState({ engine: engine('unavailable') }), { reload })
  const again = page.getByRole('button', { name: 'Try again' })
  await again.click()
  await expect.element(page.getByText('That didn’t work. Try again.')).toHaveAttribute('role', 'alert')
  await again.click()
  expect(reload).toHaveBeenCalledTimes(2)
})
