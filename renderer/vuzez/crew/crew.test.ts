/*
 * Pins down the rules of the crew that need no screen: what a specialist may hold, how assignments
 * follow them, what a typed model or agent name means, how template links are built and checked,
 * and how sessions become children. Where a platform is needed, a fake host gives a fixed answer,
 * so each case decides what the platform says.
 */
import { expect, test } from 'vitest'
import { parseVuzezTemplateLink } from '#core/templates/link.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { emptyCrew, type VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import type { AccountAgent, AccountAgentSession } from './accountAgents.ts'
import { childrenOf, childSessionState } from './children.ts'
import {
  agentChoiceFields,
  assignVuzezIdentity,
  parseVuzezRegistry,
  patchVuzezIdentity,
  removeVuzezIdentity,
  splitModelChoice,
  upsertVuzezIdentity,
} from './registry.ts'
import { buildVuzezTemplateLink, verifyVuzezTemplateLink } from './templateLinks.ts'

const one = (more: Partial<VuzezIdentity> = {}): VuzezIdentity => ({
  ...{ id: 'a', name: 'Ada', purpose: '', color: 'scout' },
  ...more,
})
const add = (more: Partial<VuzezIdentity>) => upsertVuzezIdentity(emptyCrew, one(more)).ossels[0]!

// The blanks show that length is checked before trimming: blank instructions are otherwise just
// left out, as the next test has it, but 16,001 of them are refused.
test.each([
  ['a blank name', { name: '  ' }],
  ['a long name', { name: 'n'.repeat(61) }],
  ['long instructions, though of blanks', { instructions: ' '.repeat(16_001) }],
  ['a colour of the Vuzez itself', { color: 'harbor' }],
])('%s is refused', (_, more) => expect(() => add(more)).toThrow())

test('what is empty is left out, and whom it sends out may do no more than itself', () => {
  const added = add({
    name: ' Ada ',
    model: '',
    instructions: ' ',
    childPosture: 'full_access',
  })
  // With no posture of its own given, 'full_access' for those it sends out is lowered to 'ask'. In
  // the next case 'auto_review' leaves room for 'accept_edits', which stays.
  expect(JSON.parse(JSON.stringify(added))).toEqual({ ...one(), childPosture: 'ask' })
  expect(add({ permissionPosture: 'auto_review', childPosture: 'accept_edits' }).childPosture).toBe('accept_edits')
})

test('each one keeps its place, and takes its work along when it goes', () => {
  const both = upsertVuzezIdentity(upsertVuzezIdentity(emptyCrew, one()), one({ id: 'b' }))
  // Work x goes to a and y to b. Removing a must then take x along and leave y alone.
  const given = assignVuzezIdentity(assignVuzezIdentity(both, 'x', 'a'), 'y', 'b')
  // The renamed one stays first; a patch that removed and added again would put it last.
  expect(patchVuzezIdentity(given, 'a', { name: 'Eve' }).ossels.map(({ name }) => name)).toEqual(['Eve', 'Ada'])
  expect(removeVuzezIdentity(given, 'a')).toMatchObject({ ossels: [{ id: 'b' }], assignments: { y: 'b' } })
  expect(() => assignVuzezIdentity(given, 'z', 'nobody')).toThrow('Invalid vuzez identities or assignments')
  expect(() => patchVuzezIdentity(given, 'nobody', {})).toThrow('Vuzez identity not found')
  expect(() => parseVuzezRegistry(JSON.stringify({ ...given, version: 2 }))).toThrow()
  expect(parseVuzezRegistry(JSON.stringify(given))).toEqual(given)
})

// The version decides for a known name: 'devin' gives nothing at 0.10.4 and names an agent at
// 0.10.5. With no version, 'My-ACP' is taken as an agent with its case kept, and 'tern-3' as a
// model.
test.each([
  ['gemini-acp', '1.0.0', {}],
  ['devin', '0.10.4', {}],
  [' devin ', '0.10.5', { externalAgentId: 'devin' }],
  ['My-ACP', null, { externalAgentId: 'My-ACP' }],
  ['tern-3', null, { model: 'tern-3' }],
])('"%s" suggests who thinks', (text, version, fields) => expect(splitModelChoice(text, version)).toEqual(fields))

// With a bad first word the second is dropped as well, and where both are the same only the agent
// is named.
test('an agent that is named badly names nobody', () => {
  expect([agentChoiceFields('-x', 'm', null), agentChoiceFields('x', 'x', null)]).toEqual([
    {},
    { externalAgentId: 'x' },
  ])
})

test('a link can be opened, however its instructions are written, and holds no secret', async () => {
  // The signed token is by itself longer than the link may be, so for 'ann' a link that merely
  // passed it on would break the length check below.
  const { host, asked } = createFakeHost(() => ok({ token: `${'x'.repeat(13_000)}.${'s'.repeat(20)}` }))
  const key = `ghp_${'a1'.repeat(20)}`
  // Each 鯨 takes three bytes in UTF-8, so 4,000 of them are 12,000 bytes before any encoding.
  // Counting characters alone wouldn't keep the link within its length.
  const given = { name: 'Ada', purpose: 'é'.repeat(160), color: 'amber', instructions: `${key} ${'鯨'.repeat(4000)}` }
  for (const person of [null, 'ann']) {
    const link = await buildVuzezTemplateLink(host, given, person)
    const { instructions = '' } = parseVuzezTemplateLink(link)!
    expect(link.length).toBeLessThan(12_288 + 40)
    expect(instructions).toMatch(/^\[REDACTED\] 鯨+$/)
    // Keeps the shortening from cutting far more than it has to.
    expect(instructions.length).toBeGreaterThan(2500)
  }
  // What the platform signs is clean too.
  expect(JSON.stringify(asked('sign'))).not.toContain(key)
})

test('only the platform says whether a signature holds', async () => {
  // A payload from a link built without a person gets a made-up signature of 16 characters, so
  // whatever holds in the checks below comes from the host's answer.
  const token = `${(await buildVuzezTemplateLink(createFakeHost().host, { name: 'Ada' }, null)).split('=')[1]}.${'s'.repeat(16)}`
  const check = (answer: ReturnType<typeof ok>, person: string | null = 'ann') =>
    verifyVuzezTemplateLink(createFakeHost(() => answer).host, token, person)
  // A 403 is a verdict on the signature. A 500 is none, so the template is still read from the
  // token, only as unverified.
  expect(await check(refusal(403))).toEqual({ ok: false, reason: 'signature_invalid' })
  expect(await check(refusal(500))).toMatchObject({ verifiedSignature: false, payload: { name: 'Ada' } })
  // Once verified, the content comes from the platform's answer: 'Eve' replaces the 'Ada' of the
  // token.
  expect(await check(ok({ template: { name: 'Eve' } }))).toMatchObject({
    verifiedSignature: true,
    payload: { name: 'Eve' },
  })
  // The platform's word doesn't lift the limits of a template: a `soul` of 4,001 characters is
  // refused all the same.
  expect(await check(ok({ template: { name: 'Eve', soul: 'x'.repeat(4001) } }))).toEqual({
    ok: false,
    reason: 'invalid',
  })
  // With no person, the same 403 isn't taken as a verdict, and the link stays usable but
  // unverified.
  expect(await check(refusal(403), null)).toMatchObject({ ok: true, verifiedSignature: false })
})

test.each([
  ['running', 2, 'needs_you'],
  ['IN_PROGRESS', 0, 'running'],
  ['awaiting_approval', 0, 'needs_you'],
  ['dreaming', 0, 'stopped'],
  [null, 0, 'stopped'],
])('what is "%s" with %i needs is %s', (status, needs, state) => expect(childSessionState(status, needs)).toBe(state))

// The home has no runs here and vanishes, 'plan' gives way to its two runs, and 'alone' stands for
// itself under the agent's name.
test('of the account’s sessions each run is listed, and no home', () => {
  const agent = { name: 'Ada', homeConversationId: 'home' } as AccountAgent
  const session = (threadId: string, ...runs: string[]) =>
    ({ threadId, title: threadId, needsYouTotal: 0, childRuns: runs.map((id) => ({ id, name: id })) }) as never
  const sessions: AccountAgentSession[] = [session('home'), session('plan', 'a', 'b'), session('alone')]
  expect(childrenOf(agent, sessions).map(({ key, initiative }) => `${key} for ${initiative}`)).toEqual([
    'cloud:plan:a for plan',
    'cloud:plan:b for plan',
    'cloud-session:alone for Ada',
  ])
})
