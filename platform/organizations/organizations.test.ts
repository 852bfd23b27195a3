/*
 * Runs a whole platform and talks to it over HTTP as several people, to check what an organization
 * allows them. `start` brings the platform up, stops it when the test ends, and hands out helpers
 * that sign somebody in, found an organization and answer an invitation. Founding gives back the
 * organization's address, on which nearly all later requests build. Within a test the order
 * counts, since each step relies on what the earlier ones have stored and logged. Time, DNS and
 * cloud computers are handed in where a test has to control them.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { openSql } from '#engine/store/sql.ts'
import { type PlatformOptions, startPlatform } from '#platform/platform.ts'
import { beginSignIn, callerFor } from '#platform/testing/person.ts'
import { testCloud } from '#tests/helpers/cloud.ts'
import { allowsConnector, type ConnectorRule } from './rules.ts'

async function start(options: PlatformOptions = {}) {
  const platform = await startPlatform(options)
  // Bound to the test that is running, so a test may start two platforms one after the other and
  // both are stopped.
  onTestFinished(() => platform.stop())
  const person = (name: string) => callerFor(name, platform.url)
  async function found(name: string, owner: string) {
    const headers = { 'content-type': 'application/json' }
    const body = JSON.stringify({ name, owner })
    const answer = await fetch(`${platform.url}/api/dev/organizations`, { method: 'POST', headers, body })
    const { organization } = (await answer.json()) as { organization: { id: string } }
    return `/api/organizations/${organization.id}`
  }
  /** On the page that the browser shows when somebody signs in. */
  async function answerInvitation(name: string, answer: 'join' | 'decline') {
    const { authorizationUrl } = await beginSignIn(platform.url)
    const post = async (fields: Record<string, string>) => {
      const body = new URLSearchParams({ name, ...fields })
      return (await fetch(authorizationUrl, { method: 'POST', body, redirect: 'manual' })).text()
    }
    // The first post carries just the name and gets the page with the open invitation. The second
    // sends back the value of the button pressed, which says which invitation is meant. With no
    // invitation on the page the expression finds nothing and the test fails here.
    const page = await post({})
    await post({ [answer]: new RegExp(`name="${answer}" value="([^"]+)"`).exec(page)![1]! })
    return page
  }
  return { platform, person, found, answerInvitation }
}

const refusedFor = (code: string) => ({ error: { code } })

test('people are invited, answer as they sign in, and do what their role allows', async () => {
  const { person, found, answerInvitation } = await start()
  const org = await found('Northlight', 'Ada')
  const [ada, ben, eva] = [await person('Ada'), await person('Ben'), await person('Eva')]
  // Whoever doesn't belong to it gets the same 404 as for an organization that doesn't exist.
  expect(await ben('GET', org)).toMatchObject({ status: 404 })
  const invite = (email: string, role: string, by = ada) => by('POST', `${org}/invitations`, { email, role })
  expect(await invite('ben', 'admin')).toMatchObject(refusedFor('organization_invitation_email_invalid'))
  // Founding was entry 1 of the log and the refused address wrote none, so this is entry 2. The
  // capital letter in the address doesn't keep the invitation from reaching Ben.
  expect(await invite('Ben@ridavuz.test', 'admin')).toMatchObject({ status: 200, audit: { seq: 2 } })
  expect(await answerInvitation('Ben', 'join')).toContain('Northlight')
  expect(await ben('GET', org)).toMatchObject({ role: 'admin', organization: { displayName: 'Northlight' } })

  const denied = { status: 403, ...refusedFor('organization_capability_denied') }
  // An admin may invite, but not an owner: that takes the right to change roles.
  expect(await invite('eva@ridavuz.test', 'owner', ben)).toMatchObject(denied)
  await invite('eva@ridavuz.test', 'member', ben)
  await answerInvitation('Eva', 'join')
  expect(await ben('PATCH', `${org}/members/eva`, { role: 'admin' })).toMatchObject(denied)
  expect(await ben('DELETE', `${org}/members/ada`)).toMatchObject(denied)
  // A refused look isn't logged, unlike the three refused changes before it. The list of events
  // below relies on that.
  expect(await eva('GET', `${org}/audit`)).toMatchObject(denied)
  // Ada is the only owner, so she can neither step down nor leave. Both are conflicts and not
  // missing rights, and leave nothing in the log.
  expect(await ada('PATCH', `${org}/members/ada`, { role: 'member' })).toMatchObject(
    refusedFor('organization_owner_required'),
  )
  expect(await ada('DELETE', `${org}/members/ada`)).toMatchObject(refusedFor('organization_owner_required'))
  expect(await ben('DELETE', `${org}/members/eva`)).toMatchObject({ status: 200 })
  expect(await eva('GET', '/api/organizations')).toEqual({ status: 200, organizations: [] })

  const { events } = await ada('GET', `${org}/audit`)
  // The newest comes first. The three denials are Ben's: inviting an owner, changing Eva's role
  // and removing Ada.
  expect(events.map(({ action }: { action: string }) => action.replace('organization.', ''))).toEqual([
    ...['member_removed', 'capability_denied', 'capability_denied', 'invitation_accepted', 'invitation_created'],
    ...['capability_denied', 'invitation_accepted', 'invitation_created', 'created'],
  ])
})

test('the address of an organization keeps the letters of its name', async () => {
  const { person, found } = await start()
  const ada = await person('Ada')
  // Accents and spaces can't stay as they are: 'Zürich West' becomes 'zurich-west'.
  expect(await ada('GET', await found('Zürich West', 'Ada'))).toMatchObject({ organization: { slug: 'zurich-west' } })
})

test('two who change the connectors at the same moment: one is told', async () => {
  const { person, found } = await start()
  const org = await found('Northlight', 'Ada')
  // Ada is signed in twice. That it is the same person matters for the repetition at the end,
  // which counts as one only when the last change was hers.
  const [here, there] = [await person('Ada'), await person('Ada')]
  const path = `${org}/connector-policy`
  const [{ etag }, also] = [await here('GET', path), await there('GET', path)]
  expect(etag).toMatch(/^"mcp-v1-[0-9a-f]{64}"$/)
  expect(also.etag).toBe(etag)
  const seen = { 'if-match': etag }
  // The two must save different rules. With the same one the slower would pass for a repetition
  // and get 200 instead of the conflict.
  const only = (id: string) => ({ allowedCatalogIds: [id], allowArbitraryMcp: false })
  const answers = await Promise.all([here('PUT', path, only('linear'), seen), there('PUT', path, only('exa'), seen)])
  // Either may win. `sort` puts undefined last, so the expected order is the same in both cases.
  expect(answers.map(({ error }) => error?.code).sort()).toEqual(['organization_policy_revision_conflict', undefined])
  // Without the tag of what was seen nothing can be changed, whatever the rule says.
  expect(await here('PUT', path, only('exa'))).toMatchObject({ status: 428 })
  // No answer has come, and they save it once more.
  const { effectivePolicy } = await here('GET', path)
  // The tag in `seen` is out of date by now, but rule and person are those of the last change. So
  // it succeeds, and `audit: null` shows that nothing was written again.
  expect(await here('PUT', path, effectivePolicy, seen)).toMatchObject({ status: 200, audit: null })
})

test('a request beyond what the organization allows in a month is refused in words, a repeated one is not', async () => {
  // The last day of January in UTC: one day further the month is another and its count begins at
  // nothing.
  const clock = createTestClock(Date.UTC(2026, 0, 31))
  const { launch, folder } = await testCloud()
  const { person, found } = await start({ launch, folder, clock, accessMs: 90 * 86_400_000 })
  const org = await found('Northlight', 'Ada')
  const ada = await person('Ada')
  await ada('PUT', `${org}/usage-cap`, { monthlyRequestLimit: 1 })
  const { id, computerId } = await ada('POST', '/v1/threads', {})
  await ada('POST', `/api/computers/${computerId}/start`, {})
  // The prompt serves as the operation's key too, so the same words sent twice are one request.
  const say = (prompt: string) =>
    ada('POST', `/v1/threads/${id}/computer`, {
      operation: { kind: 'turn', request: { prompt, operation_key: prompt } },
    })
  expect(await say('one')).toMatchObject({ status: 200 })
  // The limit of 1 is already used up here. The repetition passes all the same and isn't counted,
  // as the 1 in `used` shows below.
  expect(await say('one')).toMatchObject({ status: 200 })
  expect(await say('two')).toMatchObject({ status: 429, error: { message: expect.stringContaining('Northlight') } })
  expect(await ada('GET', `${org}/usage-cap`)).toMatchObject({ period: { used: { requests: 1 } } })
  clock.advance(86_400_000)
  expect(await say('two')).toMatchObject({ status: 200 })
})

test('who may not reach all of the internet gets no cloud computer, and those that there are take nothing more', async () => {
  const { launch, folder } = await testCloud()
  const { person, found } = await start({ launch, folder })
  const org = await found('Northlight', 'Ada')
  const ada = await person('Ada')
  // Made while nothing is limited yet, so that the last check has a computer that was there before
  // the rule.
  const { id, computerId } = await ada('POST', '/v1/threads', {})
  await ada('POST', `/api/computers/${computerId}/start`, {})
  const path = `${org}/internet-policy`
  const phase = { mode: 'open', presets: [], domains: [] }
  // The tag is fetched anew for each change, because the one before has made the old tag
  // worthless.
  const set = async (policy: object) => {
    const answer = await ada(
      'PUT',
      path,
      { setup: phase, agent: phase, ...policy },
      {
        'if-match': (await ada('GET', path)).etag,
      },
    )
    expect(answer.status).toBe(200)
  }
  const begin = () => ada('POST', '/v1/threads', {})
  // Nothing is locked, so the rule is a mere preset and binds nobody, though the agent's internet
  // is off. With the same modes and `locked: true` the next request is refused.
  await set({ locked: false, agent: { ...phase, mode: 'off' } })
  expect(await begin()).toMatchObject({ status: 200 })
  await set({ locked: true, agent: { ...phase, mode: 'off' } })
  const refused = { status: 403, ...refusedFor('organization_internet_limited') }
  expect(await begin()).toMatchObject(refused)
  const { environments } = await ada('GET', '/api/environments')
  const move = { thread_id: 'thr_from_home', to: { kind: 'cloud', environment_id: environments[0].id } }
  // Moving a conversation into the cloud is another way to a cloud computer and has to meet the
  // same rule.
  expect(await ada('PUT', '/v1/placements/the-way-there', move)).toMatchObject(refused)
  const operation = { kind: 'turn', request: { prompt: 'hello', operation_key: 'hello' } }
  expect(await ada('POST', `/v1/threads/${id}/computer`, { operation })).toMatchObject(refused)
})

// 'own' plays the connector that is in no catalog. A list of ids limits the catalog and leaves
// 'own' alone, as the third row shows; the fourth shows that an id on the list is allowed even
// when arbitrary ones aren't.
test.each<[Partial<ConnectorRule>, allowed: string[]]>([
  [{}, ['linear', 'exa', 'own']],
  [{ allowArbitraryMcp: false }, ['linear', 'exa']],
  [{ allowedCatalogIds: ['exa'] }, ['exa', 'own']],
  [{ allowedCatalogIds: ['own'], allowArbitraryMcp: false }, ['own']],
])('which connectors %j allows', (rule, allowed) => {
  const fits = (id: string) => allowsConnector({ allowedCatalogIds: null, allowArbitraryMcp: true, ...rule }, id)
  expect(['linear', 'exa', 'own'].filter(fits)).toEqual(allowed)
})

test('a domain belongs to whoever has shown it', async () => {
  const records = new Map<string, string[]>()
  // The map takes the place of DNS: a name without an entry has no texts, and the test adds one
  // when it wants the proof to be found.
  const { person, found } = await start({ lookUp: async (name) => records.get(name) ?? [] })
  const [org, other] = [await found('Northlight', 'Ada'), await found('Other', 'Ben')]
  const [ada, ben] = [await person('Ada'), await person('Ben')]
  // One without a dot, one with a scheme, one with a space, and one whose last part doesn't begin
  // with a letter.
  for (const domain of ['northlight', 'http://a.example', 'a b.example', '127.0.0.1'])
    expect(await ada('POST', `${org}/domains`, { domain }), domain).toMatchObject(
      refusedFor('organization_domain_invalid'),
    )
  await ada('POST', `${org}/domains`, { domain: ' Bücher.Example ' })
  // Ben may begin with the same name, since Ada has not shown yet that it is hers.
  await ben('POST', `${other}/domains`, { domain: 'bücher.example' })
  const domain = 'xn--bcher-kva.example'
  const check = (who: typeof ada, at: string) => who('POST', `${at}/domains/${domain}/verify`, {})
  expect(await check(ada, org)).toMatchObject(refusedFor('organization_domain_verification_failed'))
  const { domains } = await ada('GET', `${org}/domains`)
  const { name, value } = domains[0].verification
  // Other texts may stand under the name as well; it is enough that one of them is the proof.
  records.set(name, ['v=spf1', value])
  // Each organization has a random proof of its own, so Ada's record doesn't help Ben.
  expect(await check(ben, other)).toMatchObject(refusedFor('organization_domain_verification_failed'))
  expect(await check(ada, org)).toMatchObject({ status: 200 })
  expect(await check(ben, other)).toMatchObject(refusedFor('organization_domain_already_verified'))
})

// The last value is how many entries the check gets through. Founding and three changes of the cap
// make four. Cutting off the end leaves two entries that follow one another without a gap, and it
// must be noticed even so.
test.each([
  ['changed', "update organization_trail set json = replace(json, 'ada', 'eva') where seq = 2", 2],
  ['taken out', 'delete from organization_trail where seq = 2', 2],
  ['cut off at the end', 'delete from organization_trail where seq > 2', 2],
  ['nothing', 'select 1', 4],
])('the log shows what was done to it on disk: %s', async (what, statement, checked) => {
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const first = await start({ folder })
  const org = await first.found('Northlight', 'Ada')
  const ada = await first.person('Ada')
  // Taking the limit away with null is a change like the others and makes an entry.
  for (const limit of [200, 300, null]) await ada('PUT', `${org}/usage-cap`, { monthlyRequestLimit: limit })
  await first.platform.stop()
  const sql = openSql(join(folder, 'platform.db'), 1000)
  // The condition is added to a `where` that is already there, which 'select 1' doesn't have. It
  // keeps the change to this organization's entries.
  sql.exec(`${statement}${what === 'nothing' ? '' : ` and organization = '${org.split('/').at(-1)}'`}`)
  sql.close()
  // A second platform on the same folder has nothing in memory from the first and must judge by
  // what is on disk.
  const { person } = await start({ folder })
  expect(await (await person('Ada'))('GET', `${org}/audit/verify`)).toMatchObject({
    verification: { ok: what === 'nothing', checked },
  })
})
