/** The home page where there is a dialog that connects things. */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { announceConfigChanged } from '#renderer/foundation/engine/configChanged.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ConnectHost } from '#renderer/shell/slots.ts'
import { showHome } from './testing/home.tsx'

// This filler draws nothing. A filled slot is all that makes the page one with a connect dialog.
fill(ConnectHost, () => null)

it('offers agents of other makers only where they are installed', async () => {
  // Reassigned below. `answer` reads the variable at each request, so a later list reaches the
  // page without mounting it again.
  let agents = [{ id: 'claude', name: 'Claude Code' }] as object[]
  const { engine, ...state } = hostState()
  const home = showHome({
    state: { ...state, engine: { ...engine, version: '0.10.5' } },
    answer(line) {
      if (line === 'GET /v1/config') return ok({ model: null })
      if (line === 'GET /v1/providers') return ok({ providers: [{ id: 'openai', display_name: 'OpenAI' }] })
      return line === 'GET /v1/agents/external' ? ok({ agents }) : undefined
    },
  })
  await expect.element(page.getByRole('button', { name: 'OpenAI API' })).toBeVisible()
  await expect.element(page.getByRole('heading', { level: 2 })).toHaveTextContent(translate('empty.no_model'))
  // The one agent listed so far is 'claude', which has no state. By now the heading has settled,
  // so a quick button would already be there.
  expect(home.element.querySelector('[data-quick-agent]')).toBeNull()

  agents = [...agents, { id: 'codex', name: 'Codex', state: 'installed' }]
  // The list changes before this call, because the page asks for the agents again only once it
  // hears of a change.
  announceConfigChanged()
  await expect.element(page.getByRole('button', { name: 'Codex' })).toBeVisible()
  await expect
    .element(page.getByRole('heading', { level: 2 }))
    .toHaveTextContent(translate('connect.choose_connection'))
})
