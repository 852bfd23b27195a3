/*
 * Runs the cards in a real page against a made-up host. Most tests build a call or a transcript,
 * let the code under test turn it into cards, press what a person would press and wait for what
 * shows. The answers of `createWorld` are closures over plain objects and flags, so a test changes
 * what the server says by changing those midway. Since requests and drawing take time, what
 * follows from them is polled for and not read at once.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { SignInFlowState } from '#core/records/connectors.ts'
import { EnvironmentsSheetSlot } from '#renderer/shell/slots.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import type { TranscriptEntry } from '#renderer/foundation/thread/types.ts'
import { mcpCardOf } from '#renderer/foundation/thread/mcpCard.ts'
import { CustomizeSlot } from '#renderer/shell/slots.ts'
import { closeCustomize, openCustomize } from '#renderer/shell/stores/customize.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { vuzezCardOf } from '#renderer/transcript/cardRecords/collect.ts'
import { call, one, rowOf, textsOf } from '#renderer/transcript/tools/testing/cards.tsx'
import { ToolsCard } from '#renderer/transcript/tools/ToolsCard.tsx'
import { ConnectorResultCard } from './ConnectorResultCard.tsx'
import { SynthesizedVuzezCards } from './SynthesizedVuzezCards.tsx'
import '#renderer/vuzez/crew/register.ts'
import './register.ts'

/**
 * Goes through `mcpCardOf` as a real result would, so these tests cover the reading of the result
 * as well as its drawing. The `!` holds only for results that do make a card.
 */
const cardOf = (tool: string, result: object) =>
  mcpCardOf(call(tool, {}, { detail: JSON.stringify({ structuredContent: result }) }))!

test('a record and a list read without their secrets, and lead only where they say', async () => {
  const issue = (title: string, votes: number) => ({ title, state: 'Open', votes, url: 'https://board.example/1' })
  // The middle issue has no title on purpose, and the total of 23 is more than the three rows
  // given.
  const issues = { issues: [issue('Uploads start over', 14), issue('', 2), issue('Old keys stay', 6)], total: 23 }
  // `api_key` and `monkey` both end in "key", but only the first names a secret.
  const record = { ...issue('Uploads', 14), owner: 'Mara', api_key: 'hunter2', monkey: 'yes' }
  showInWindow(
    <>
      <ConnectorResultCard card={cardOf('mcp_linear_get_issue', record)} />
      <ConnectorResultCard card={cardOf('mcp_linear_list_issues', issues)} />
    </>,
  )
  // Title, state and address are missing here because the card shows them elsewhere: as heading,
  // chip and link.
  expect(textsOf('dl > div')).toEqual(['Votes14', 'OwnerMara', 'Api key[redacted]', 'Monkeyyes'])
  expect(textsOf('[data-card-link]')).toEqual(['Open on board.example'])
  // Two links for three rows: the issue without a title has no text to carry one.
  expect(textsOf('tbody a')).toEqual(['Uploads start over', 'Old keys stay'])
  await expect.element(page.getByRole('region', { name: 'Linear · List issues' })).toHaveTextContent('Showing 3 of 23')
})

/**
 * Wraps a card's data as the detail of a completed tool call, the form in which `ToolsCard` gets
 * it.
 */
const shows = (vuzez_card: object) =>
  rowOf(call('status', {}, { kind: 'mcp_tool_call', status: 'completed', detail: JSON.stringify(vuzez_card) }))

test('a proposed specialist shows what it would be told, and is there once the person says so', async () => {
  const world = createWorld()
  const kept: Record<string, unknown>[] = []
  // Plays a small store: the list starts empty, asking for a single one finds nothing, and a post
  // adds to `kept`, which the next reading of the list returns.
  world.answer = (line, { body }) => {
    if (line === 'GET /v1/ossels') return ok(kept)
    if (line.startsWith('GET /v1/ossels/')) return refusal(404, 'saved_vuzez_not_found')
    // `push` answers the new length, so one less is the place of what was just added: the first
    // post gives 1 and returns `kept[0]`.
    if (line === 'POST /v1/ossels') return ok(kept[kept.push({ ...(body as object), revision: '1' }) - 1])
    return undefined
  }
  const proposal = {
    kind: 'vuzez_proposal',
    name: 'Medic',
    purpose: 'Mends checks',
    soul: 'Mend them.',
    triggers: ['CI'],
  }
  showInWindow(<ToolsCard rows={[shows(proposal)]} routine={false} />, { world })
  await expect.element(page.getByText('Mend them.')).toBeVisible()
  await page.getByRole('button', { name: 'Create vuzez' }).click()
  // This button needs the specialist to be in the crew, so it shows that the saved one has reached
  // the card.
  await expect.element(page.getByRole('button', { name: 'Open chat' })).toBeVisible()
  // The proposal's `soul` is what the card shows as instructions, and it must arrive under that
  // name again.
  await expect.poll(() => kept).toMatchObject([{ name: 'Medic', soul: 'Mend them.' }])
})

test('a channel that stays connected isn’t said to be cut off', async () => {
  const world = createWorld()
  // The name only contains the channel, so the card has to find the server by part of it.
  const server = { name: 'my-slack', enabled: true }
  let isRefused = true
  world.answer = (line) => {
    // Refuses with 412 until the flag is turned, so one test sees both the failure and the success
    // after it.
    if (line.endsWith('/disable')) return isRefused ? refusal(412) : ok()
    // The server stays `enabled` here even after the disconnect, so the button can vanish only
    // through the card's own state.
    return line.startsWith('GET /v1/apps/mcp/servers') ? ok({ revision: 'r', servers: [server] }) : undefined
  }
  const channel = { kind: 'channel_status', channel: 'slack', target: '#builds', status: 'connected' }
  showInWindow(<ToolsCard rows={[shows(channel)]} routine={false} />, { world })
  const disconnect = page.getByRole('button', { name: 'Disconnect' })
  await disconnect.click()
  await expect.element(page.getByText('That didn’t work. Try again.').first()).toBeVisible()
  isRefused = false
  // The second press works only because the failed one has left the button in place and no longer
  // busy.
  await disconnect.click()
  await expect.element(page.getByText('Slack was disconnected').first()).toBeVisible()
  await expect.element(disconnect).not.toBeInTheDocument()
})

// The notice about linear stands before the person's entry and so counts as settled. The one about
// openai comes after it, yet must not become a card here either.
test('above the conversation stands what its last turn lacks and what was made, but nothing that is settled', async () => {
  const notice = (text: string) => ({ kind: 'notice', tone: 'error', text }) as TranscriptEntry
  const transcript = [
    notice('linear: authentication required'),
    { kind: 'person' } as TranscriptEntry,
    notice('openai: authentication required'),
    notice('setup script failed with exit code 3'),
  ]
  // 2000 times five characters, with the heading on top, make a little over 10,000, long enough
  // for the card to hold only part of the text.
  const artifacts = [{ path: 'docs/plan.md', content: `# The plan\n${'Word '.repeat(2000)}` }]
  fill(EnvironmentsSheetSlot, () => null)
  showInWindow(<SynthesizedVuzezCards {...{ transcript, artifacts }} />)
  await expect.element(page.getByRole('heading', { name: 'The plan' }).first()).toBeVisible()
  const kinds = [...document.querySelectorAll<HTMLElement>('[data-vuzez-card]')].map(
    ({ dataset }) => dataset['vuzezCard'],
  )
  // Compares the order as well: the failed setup stands before the document.
  expect(kinds).toEqual(['maintenance_warning', 'markdown_artifact'])
  await expect.element(page.getByText('Exit code 3', { exact: true })).toBeVisible()
  // Its end is missing here.
  await expect.element(page.getByRole('button', { name: 'Copy', exact: true })).not.toBeInTheDocument()
})

/**
 * Shared by the two tests below. The metadata says that a sign-in is wanted and for which
 * connector; the detail holds the reason a person reads.
 */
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
    // Must come before the line for the whole list, whose prefix fits this request too and would
    // answer it with the wrong shape.
    if (line.startsWith('GET /v1/apps/mcp/servers/linear')) return ok({ ...server, revision: 'r' })
    if (line.startsWith('GET /v1/apps/mcp/servers')) return ok({ revision: 'r', servers: [server] })
    if (!line.includes('/reconnect')) return undefined
    // Changes the very object that the other answers are built from, so the next reading of
    // servers says that the person is signed in.
    Object.assign(server, { auth_required: false, connected: true })
    return ok({ ok: true, connection: { server: 'linear', connected: true } })
  }
  // `mcpSignIn` reads this variable at each call, so assigning it anew below moves the flow from
  // waiting to connected.
  let state: SignInFlowState = { state: 'waiting', url: 'https://linear.example/login' }
  const host: Partial<HostApi> = { mcpSignIn: async () => state }
  // The detail is taken as the reason, not the summary `Use it`.
  expect(vuzezCardOf(wantsSignIn)).toMatchObject({ connector: 'linear', reason: 'It wants a sign-in.' })
  showInWindow(<ToolsCard rows={[rowOf(wantsSignIn)]} routine={false} />, { world, host })

  await userEvent.click(page.getByRole('button', { name: 'Connect Linear' }))
  // A flow that waits for the person keeps the button busy, with this wording.
  await expect.element(page.getByRole('button', { name: 'Signing in…' })).toBeVisible()
  state = { state: 'connected' }
  // The card goes only when both hold: the connection is no longer missing and no flow is left.
  await expect.poll(() => one('[data-vuzez-card]')).toBeNull()
})

// Nothing is pressed on the card here. The sign-in happens elsewhere, so the card has to notice it
// by itself.
test('who has signed in on the page of connectors isn’t asked to in the conversation any more', async () => {
  const world = createWorld()
  const server = { name: 'linear', url: 'https://linear.example/mcp', enabled: true, auth_required: true }
  world.answer = (line) =>
    line.startsWith('GET /v1/apps/mcp/servers') ? ok({ revision: 'r', servers: [server] }) : undefined
  showInWindow(<ToolsCard rows={[rowOf(wantsSignIn)]} routine={false} />, { world })
  await expect.element(page.getByRole('button', { name: 'Connect Linear' })).toBeVisible()
  fill(CustomizeSlot, () => null)
  openCustomize('connectors')
  // Lets a frame pass with the page open, so that opening and closing don't fall together into one
  // update.
  await new Promise(requestAnimationFrame)
  // Changed before the page closes, so that servers read again from then on are already signed in.
  Object.assign(server, { auth_required: false, connected: true })
  closeCustomize()
  await expect.poll(() => one('[data-vuzez-card]')).toBeNull()
})
