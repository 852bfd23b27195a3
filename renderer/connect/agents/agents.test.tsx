import { expect, it, onTestFinished, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { ExternalAgent } from '#core/engine/externalAgents.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { SHOW_TERMINAL_EVENT } from '#renderer/foundation/routes/navigation.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { AgentServiceRow } from './AgentServiceRow.tsx'
import { runInTerminal } from './setup.ts'

const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * The row takes the API as a prop, so this wrapper fetches it from the host context around it.
 */
function Row({ service }: { service: ExternalAgent }) {
  const api = useHost(({ api }) => api)
  return <AgentServiceRow api={api} service={service} onOpen={() => {}} />
}

function showRow(more: object) {
  const service = ExternalAgent.parse({ id: 'codex', name: 'Codex', state: 'installed', version: '1.2.0', ...more })
  return showInWindow(<Row service={service} />)
}

it('shows what an agent offers once it was asked, and how to help one that refuses', async () => {
  const model = { id: 'model', kind: 'model', current: 'a', choices: [{ value: 'a', name: 'Model A' }] }
  // One answer for each press of Check, in this order, as shift() takes them from the front.
  const answers = [
    refusal(409, 'signed_out', 'Run `codex login` first.'),
    refusal(409, 'broken', 'It stopped.'),
    ok({ controls: [model] }),
  ]
  const { world, element } = showRow({ runnable: true, transport: 'acp' })
  // The row is given no cwd, so the window's folder /work is asked about, which reads %2Fwork in
  // the address.
  world.answer = (line) => (line.includes('/codex/options?cwd=%2Fwork') ? answers.shift() : undefined)
  await button('Check – Codex').click()
  await expect.element(button('Copy sign-in command – Codex')).toHaveAttribute('title', 'codex login')
  // A refusal that names a command becomes the copy button and no note. The second one names none,
  // so its text is shown instead.
  expect(element.querySelector('[data-service-probe-error]')).toBeNull()
  await button('Check – Codex').click()
  await expect.element(page.getByText('It stopped.')).toBeVisible()
  await button('Check – Codex').click()
  await expect.element(page.getByText('v1.2.0 · Model A')).toBeVisible()
  // The models are cached now, which turns Check into Refresh.
  await expect.element(button('Refresh – Codex')).toBeVisible()
})

it('types a command into a terminal, and leaves it to the person to run it', async () => {
  const shown = vi.fn()
  addEventListener(SHOW_TERMINAL_EVENT, shown)
  // Registered before anything can fail, so the listener doesn't stay behind for other tests.
  onTestFinished(() => removeEventListener(SHOW_TERMINAL_EVENT, shown))
  const open = vi.fn(async () => ({ kind: 'open', id: 't' }))
  const write = vi.fn(async () => true)
  // Holds just the members this test needs, hence the cast. The state supplies the folder /work
  // that the terminal opens in.
  const api = { state: async () => hostState(), terminal: { open, write } } as unknown as HostApi
  expect(await runInTerminal(api, 'codex login')).toBe(true)
  // The text is written to terminal 't' without a line break at its end, so it stands at the
  // prompt and doesn't run.
  expect([open.mock.calls[0], write.mock.calls[0]]).toEqual([
    [{ cols: 80, rows: 24 }, null, '/work'],
    ['t', 'codex login'],
  ])
  expect(shown).toHaveBeenCalledOnce()
})
