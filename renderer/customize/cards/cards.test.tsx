import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { SignInFlowState } from '#core/records/connectors.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { mcpCardOf } from '#renderer/foundation/thread/mcpCard.ts'
import { CustomizeSlot } from '#renderer/shell/slots.ts'
import { closeCustomize, openCustomize } from '#renderer/shell/stores/customize.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { vuzezCardOf } from '#renderer/transcript/cardRecords/collect.ts'
import { call, one, rowOf, textsOf } from '#renderer/transcript/tools/testing/cards.tsx'
import { ToolsCard } from '#renderer/transcript/tools/ToolsCard.tsx'
import { ConnectorResultCard } from './ConnectorResultCard.tsx'
import './register.ts'

const cardOf = (tool: string, result: object) =>
  mcpCardOf(call(tool, {}, { detail: JSON.stringify({ structuredContent: result }) }))!

test('a record and a list read without their secrets, and lead only where they say', async () => {
  const issue = (title: string, votes: number) => ({ title, state: 'Open', votes, url: 'https://board.example/1' })
  const issues = { issues: [issue('Uploads start over', 14), issue('', 2), issue('Old keys stay', 6)], total: 23 }
  const record = { ...issue('Uploads', 14), owner: 'Mara', api_key: 'hunter2', monkey: 'yes' }
  showInWindow(
    <>
      <ConnectorResultCard card={cardOf('mcp_linear_get_issue', record)} />
      <ConnectorResultCard card={cardOf('mcp_linear_list_issues', issues)} />
    </>,
  )
  expect(textsOf('dl > div')).toEqual(['Votes14', 'OwnerMara', 'Api key[redacted]', 'Monkeyyes'])
  expect(textsOf('[data-card-link]')).toEqual(['Open on board.example'])
  expect(textsOf('tbody a')).toEqual(['Uploads start over', 'Old keys stay'])
  await expect.element(page.getByRole('region', { name: 'Linear · List issues' })).toHaveTextContent('Showing 3 of 23')
})

const wantsSignIn = call(
  'mcp_linear_get_issue',
  {},
  {
    ...{ status: 'failed', summary: 'Use it', detail: 'It wants a sign-in.' },
    metadata: { is_error: true, connector: 'linear', auth_required: true },
  },
)

test('a call that fails for want of a sign-in offers it, until the person has signed in', async () => {
  const world = createWorld()
  const server = { name: 'linear', url: 'https://linear.example/mcp', enabled: true, auth_required: true }
  world.answer = (line) => {
    if (line.startsWith('GET /v1/apps/mcp/servers/linear')) return ok({ ...server, revision: 'r' })
    if (line.startsWith('GET /v1/apps/mcp/servers')) return ok({ revision: 'r', servers: [server] })
    if (!line.includes('/reconnect')) return undefined
    Object.assign(server, { auth_required: false, connected: true })
    return ok({ ok: true, connection: { server: 'linear', connected: true } })
  }
  let state: SignInFlowState = { state: 'waiting', url: 'https://linear.example/login' }
  const host: Partial<HostApi> = { mcpSignIn: async () => state }
  expect(vuzezCardOf(wantsSignIn)).toMatchObject({ connector: 'linear', reason: 'It wants a sign-in.' })
  showInWindow(<ToolsCard rows={[rowOf(wantsSignIn)]} routine={false} />, { world, host })

  await userEvent.click(page.getByRole('button', { name: 'Connect Linear' }))
  await expect.element(page.getByRole('button', { name: 'Signing in…' })).toBeVisible()
  state = { state: 'connected' }
  await expect.poll(() => one('[data-vuzez-card]')).toBeNull()
})

test('who has signed in on the page of connectors isn’t asked to in the conversation any more', async () => {
  const world = createWorld()
  const server = { name: 'linear', url: 'https://linear.example/mcp', enabled: true, auth_required: true }
  world.answer = (line) =>
    line.startsWith('GET /v1/apps/mcp/servers') ? ok({ revision: 'r', servers: [server] }) : undefined
  showInWindow(<ToolsCard rows={[rowOf(wantsSignIn)]} routine={false} />, { world })
  await expect.element(page.getByRole('button', { name: 'Connect Linear' })).toBeVisible()
  fill(CustomizeSlot, () => null)
  openCustomize('connectors')
  await new Promise(requestAnimationFrame)
  Object.assign(server, { auth_required: false, connected: true })
  closeCustomize()
  await expect.poll(() => one('[data-vuzez-card]')).toBeNull()
})
