import { mkdtempSync, rmSync } from 'node:fs'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { AccountDeletion, UserDataExport } from '#core/records/account.ts'
import type { Envelope } from './data.ts'
import { type PlatformOptions, startPlatform } from './platform.ts'
import { answerSignIn, signInAs } from './testing/person.ts'

async function start(options: PlatformOptions = {}) {
  const platform = await startPlatform(options)
  onTestFinished(() => platform.stop())

  /** Somebody who is signed in, as the host speaks for them. */
  function client(accessToken: string) {
    const send = (method: string, path: string, body?: object, headers: Record<string, string> = {}) =>
      fetch(platform.url + path, {
        method,
        headers: { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json', ...headers },
        ...(body && { body: JSON.stringify(body) }),
      })
    return {
      async ask(method: string, path: string, body?: object, headers?: Record<string, string>) {
        const answer = await send(method, path, body, headers)
        // biome-ignore lint/suspicious/noExplicitAny: each test knows what it asked for
        return { status: answer.status, ...((await answer.json()) as any) }
      },
      /** Hears a conversation from the first event, or after `since`. */
      follow(id: string, since?: number) {
        const heard: { name: string; data: Envelope & { reason?: string } }[] = []
        const query = since === undefined ? '' : `&since_seq=${since}`
        const ended = send('GET', `/v1/threads/${id}/envelopes?stream=1${query}`).then(async ({ body }) => {
          let rest = ''
          for await (const piece of body!.pipeThrough(new TextDecoderStream())) {
            const events = (rest + piece).split('\n\n')
            rest = events.pop()!
            for (const event of events) {
              const [, name, data] = /^event: (.*)\ndata: (.*)$/.exec(event)!
              heard.push({ name: name!, data: JSON.parse(data!) })
            }
          }
        })
        ended.catch(() => {})
        return { heard, ended }
      },
    }
  }
  const person = async (name: string) => client((await signInAs(name, platform.url)).accessToken)
  return { platform, client, person }
}

const does = (envelope: Envelope) => {
  const { event, type } = envelope.event as { event?: string; type?: string }
  return event ?? type
}

test('people share a conversation: they are invited, hear everything, and are heard in turn', async () => {
  // A turn lasts until the test lets time pass.
  const clock = createTestClock(Date.now())
  const { person } = await start({ clock })
  const [ada, ben, eva] = [await person('Ada'), await person('Ben'), await person('Eva')]
  const { id } = await ada.ask('POST', '/v1/threads', { title: 'Harbour' })
  expect(await ben.ask('GET', `/v1/threads/${id}`)).toMatchObject({ status: 404 })

  const { link } = await ada.ask('POST', `/v1/threads/${id}/people`, { email: 'Ben@ridavuz.test', role: 'member' })
  const [invite] = (await ben.ask('GET', '/v1/invites')).invites
  expect([link, invite]).toEqual([
    `ridavuz://invite/${invite.id}`,
    { id: invite.id, threadId: id, inviter: { displayName: 'Ada' } },
  ])
  expect(await eva.ask('POST', `/v1/invites/${invite.id}/join`)).toMatchObject({
    error: { code: 'invite_for_another_account' },
  })
  // The first answer can get lost.
  for (let times = 0; times < 2; times++) {
    expect(await ben.ask('POST', `/v1/invites/${invite.id}/join`)).toMatchObject({
      threadId: id,
      role: 'member',
      membershipRevision: 1,
    })
  }
  expect(await eva.ask('POST', `/v1/invites/${invite.id}/join`)).toMatchObject({ error: { code: 'invite_used' } })

  const live = ada.follow(id)
  const say = (who: typeof ada, prompt: string, membershipRevision = 1, key = prompt) =>
    who.ask(
      'POST',
      `/v1/threads/${id}/computer`,
      { operation: { kind: 'turn', request: { prompt, operation_key: key } }, membershipRevision },
      { 'idempotency-key': key },
    )
  expect(await say(ben, 'hello', 0)).toMatchObject({ status: 409, error: { code: 'membership_revision_stale' } })
  const [first, again] = await Promise.all([say(ben, 'hello'), say(ben, 'hello')])
  expect(first).toMatchObject({ threadId: id, queued: { state: 'started' } })
  expect(again).toEqual(first)
  expect(await say(ada, 'and I')).toMatchObject({ queued: { state: 'queued' } })
  await clock.advance(1000)
  await vi.waitFor(() => expect(live.heard.filter(({ data }) => does(data) === 'turn.completed')).toHaveLength(2))

  const told = live.heard.map(({ data }) => data)
  expect(told.map(({ cursor, previous_cursor }) => [previous_cursor, cursor])).toEqual(
    told.map((_, at) => [at || null, at + 1]),
  )
  expect([...new Set(told.map(does))].slice(0, 6)).toEqual([
    ...['member.joined', 'queue.started', 'turn.started', 'item.started', 'item.completed', 'item.delta'],
  ])
  const late = ben.follow(id, 5)
  await vi.waitFor(() => expect(late.heard.map(({ data }) => data)).toEqual(told.slice(5)))
  const { result } = await ben.ask('GET', `/v1/threads/${id}/computer`)
  expect(result.turns.map((turn: { author: object }) => turn.author)).toEqual([
    { id: 'ben', name: 'Ben' },
    { id: 'ada', name: 'Ada' },
  ])
  expect(result.items.at(-1).detail).toBe('You said: and I')

  const revision = { 'if-match': '"1"' }
  expect(await ben.ask('DELETE', `/v1/threads/${id}/people/ada`, undefined, revision)).toMatchObject({ status: 403 })
  expect(await ada.ask('DELETE', `/v1/threads/${id}/people/ben`, undefined, revision)).toMatchObject({ status: 200 })
  await late.ended
  expect(late.heard.at(-1)).toEqual({ name: 'membership.changed', data: { reason: 'removed' } })
  expect(await ben.ask('GET', '/v1/threads/summary')).toEqual({ status: 200 })
  expect(await ben.ask('POST', `/v1/invites/${invite.id}/join`)).toMatchObject({ error: { code: 'invite_used' } })
})

test('what must last does; a turn that was cut has ended', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const file = join(folder, 'data.json')
  const { platform, person } = await start({ file, clock: createTestClock(Date.now()) })
  const { accessToken } = await signInAs('Ada', platform.url)
  const ada = await person('Ada')
  const { id } = await ada.ask('POST', '/v1/threads', {})
  const operation = { kind: 'turn', request: { prompt: 'a long story '.repeat(100) } }
  await ada.ask('POST', `/v1/threads/${id}/computer`, { operation })
  await platform.stop()

  const next = (await start({ file })).client(accessToken)
  const { result } = await next.ask('GET', `/v1/threads/${id}/computer`)
  expect(result.turns).toMatchObject([{ status: 'interrupted' }])
})

test('a person sees who asks, can say no, and nobody else can ask in this name', async () => {
  const { platform } = await start()
  const secret = (letter: string) => letter.repeat(43)
  const attempt = {
    ...{ attemptId: secret('a'), state: secret('s'), nonce: secret('n'), codeChallenge: secret('c') },
    ...{ clientId: 'x', platform: 'linux', deviceName: '<b>desk</b>', returnTo: '/' },
  }
  const begin = async (loopbackRedirectUri: string) => {
    const headers = { 'content-type': 'application/json' }
    const body = JSON.stringify({ ...attempt, loopbackRedirectUri })
    return (await fetch(`${platform.url}/api/desktop/auth/start`, { method: 'POST', headers, body })).json()
  }
  expect(await begin('https://evil.test/auth/callback')).toMatchObject({ error: { code: 'invalid_attempt' } })
  const { authorizationUrl } = (await begin('http://127.0.0.1:9/auth/callback')) as { authorizationUrl: string }
  const page = await (await fetch(authorizationUrl)).text()
  expect(page).toContain('&#60;b&#62;desk&#60;/b&#62;')
  expect(await answerSignIn(authorizationUrl, null)).toEqual({
    to: null,
    page: expect.stringContaining('Not signed in'),
  })
  expect((await answerSignIn(authorizationUrl, 'Ada')).page).toContain('This sign-in is over')

  const status = await new Promise((done) =>
    request(`${platform.url}/health`, { headers: { host: 'evil.test' } }, (answer) => done(answer.statusCode)).end(),
  )
  expect(status).toBe(421)
})

test('a person’s records have the form that the application reads', async () => {
  const { person } = await start()
  const ada = await person('Ada')
  expect(UserDataExport.parse(await ada.ask('GET', '/api/data/export')).export.profile.id).toBe('ada')
  const deletion = async (method: string, body?: object) =>
    AccountDeletion.parse((await ada.ask(method, '/api/data/delete-account', body)).deletion).status
  expect(await deletion('GET')).toBe('not_scheduled')
  expect(await deletion('POST', { reason: 'user_requested', gracePeriodDays: 30 })).toBe('scheduled')
  expect(await deletion('DELETE')).toBe('canceled')
  expect(await ada.ask('PATCH', '/api/me/preferences', { productTelemetryEnabled: false })).toMatchObject({
    status: 200,
  })
  const file = { name: 'a.txt', mime: 'text/plain', dataBase64: 'YQ==', origin: { threadId: 't' } }
  expect(await ada.ask('POST', '/v1/files', file)).toMatchObject({ status: 201, file: { version: 1 } })
})

test('a ticket spends until it has reached its limit, goes on when it may, and is done in the end', async () => {
  const clock = createTestClock(Date.now())
  const { person } = await start({ clock })
  const [ada, ben] = [await person('Ada'), await person('Ben')]
  const { repositories } = await ada.ask('GET', '/api/maintainer/repositories')
  const { id, repo, revision } = repositories[0]
  const path = `/api/maintainer/repositories/${id}`
  expect(await ben.ask('GET', `${path}/tickets`)).toMatchObject({ status: 404 })
  const look = async () => {
    const { tickets, spentTodayUsd } = await ada.ask('GET', `${path}/tickets`)
    const { issue, state, spentUsd, limitUsd, result, ...ticket } = tickets[1]
    return { ...ticket, stands: [state, spentUsd, limitUsd, spentTodayUsd], result: result?.url }
  }
  expect((await look()).stands).toEqual(['running', 0.62, 2, 4.65])
  await clock.advance(100_000)
  const waits = await look()
  expect(waits.stands).toEqual(['needs_you', 2, 2, 6.03])
  const allow = (seen: number) =>
    ada.ask('POST', `/api/maintainer/tickets/${waits.id}/allowance`, { addUsd: 2 }, { 'if-match': `"${seen}"` })
  expect(await allow(waits.revision - 1)).toMatchObject({ status: 409, error: { code: 'stale_revision' } })
  expect((await allow(waits.revision)).status).toBe(200)
  await clock.advance(100_000)
  expect(await look()).toMatchObject({
    stands: ['ready', 3, 4, 7.03],
    result: `https://github.com/${repo}/pull/412`,
  })

  const limit = { perTicketUsd: 3, perDayUsd: 30 }
  const changed = await ada.ask('PUT', `${path}/limit`, limit, { 'if-match': `"${revision}"` })
  expect(changed.repository).toMatchObject({ revision: revision + 1, limit: { ...limit, changedBy: 'Ada' } })
})
