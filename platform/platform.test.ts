/*
 * Runs the whole platform in this process and talks to it over HTTP, as the signed-in people
 * would. Each test starts a platform of its own, so no state passes from one to the next. `around`
 * turns a platform into people: `person` signs somebody in, and the client it gives can `ask` once
 * or `follow` a conversation's stream. What `follow` hears goes on growing in the background, so
 * tests wait on it with `vi.waitFor` instead of reading it once. Tests that need running computers
 * get their platform from `testCloud`, the others from `start`, and where days must pass a test
 * clock is moved by hand.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { AccountDeletion, UserDataExport } from '#core/records/account.ts'
import { testCloud } from '#tests/helpers/cloud.ts'
import { type Platform, type PlatformOptions, startPlatform } from './platform.ts'
import { answerSignIn, signInAs } from './testing/person.ts'

interface Item {
  kind?: string
  detail?: string
  metadata?: { author?: { name: string } }
}

/** One entry of a conversation's record. */
interface Envelope {
  /**
   * The two cursors make a chain: an entry names the one before it, and the first names null. A
   * gap shows as a `previous_cursor` that no neighbour has.
   */
  cursor: number
  previous_cursor: number | null
  event: { event?: string; type?: string; payload?: { item?: Item; approval_id?: string; author?: { name: string } } }
}

/**
 * Stopping is tied to the end of the test, so a failed expectation doesn't leave a server
 * listening. A test may also stop the platform itself, since a second `stop` gives back the
 * promise of the first.
 */
async function start(options: PlatformOptions = {}) {
  const platform = await startPlatform(options)
  onTestFinished(() => platform.stop())
  return around(platform)
}

function around(platform: Platform) {
  /** Somebody who is signed in, as the host speaks for them. */
  function client(accessToken: string) {
    // The given headers are spread last, so a test can add `if-match` or `idempotency-key`, or
    // replace a default one.
    const send = (method: string, path: string, body?: object, headers: Record<string, string> = {}) =>
      fetch(platform.url + path, {
        method,
        headers: { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json', ...headers },
        ...(body && { body: JSON.stringify(body) }),
      })
    return {
      async ask(method: string, path: string, body?: object, headers?: Record<string, string>) {
        // Status and body become one flat object. The body is spread last, so a `status` of its
        // own would win, and an empty body leaves just `{ status }`, which some tests check with
        // `toEqual`.
        const answer = await send(method, path, body, headers)
        // biome-ignore lint/suspicious/noExplicitAny: each test knows what it asked for
        return { status: answer.status, ...((await answer.json()) as any) }
      },
      /** Hears a conversation from the first event, or after `since`. */
      follow(id: string, since?: number) {
        // This same array is handed out at once and filled while the stream runs, so a caller sees
        // new events without asking again.
        const heard: { name: string; data: Envelope & { reason?: string } }[] = []
        const query = since === undefined ? '' : `&since_seq=${since}`
        const ended = send('GET', `/v1/threads/${id}/envelopes?stream=1${query}`).then(async ({ body }) => {
          let rest = ''
          for await (const piece of body!.pipeThrough(new TextDecoderStream())) {
            // A piece may end in the middle of an event. Of `a\n\nb`, `a` is complete and `b`
            // waits in `rest` for the next piece; when a piece ends with the blank line, `rest` is
            // empty again.
            const events = (rest + piece).split('\n\n')
            rest = events.pop()!
            for (const event of events) {
              // One `event:` line and one `data:` line are expected. Any other block makes this
              // throw, which ends the reading and rejects `ended`.
              const [, name, data] = /^event: (.*)\ndata: (.*)$/.exec(event)!
              heard.push({ name: name!, data: JSON.parse(data!) })
            }
          }
        })
        // Most followers are never awaited, and a stream that breaks when the platform stops would
        // count as an unhandled rejection. Whoever awaits `ended` still gets the error, because
        // `catch` makes a new promise.
        ended.catch(() => {})
        return { heard, ended }
      },
    }
  }
  const person = async (name: string) => client((await signInAs(name, platform.url)).accessToken)
  return { platform, client, person }
}

const does = ({ event: { event, type } }: Envelope) => event ?? type

test('people share a conversation: they are invited, hear everything, and are heard in turn', async () => {
  const { person } = around(await (await testCloud()).start())
  const [ada, ben, eva] = [await person('Ada'), await person('Ben'), await person('Eva')]
  const { id, computerId } = await ada.ask('POST', '/v1/threads', { title: 'Harbour' })
  // To somebody outside, a conversation looks as if it did not exist: 404, and not 403.
  expect(await ben.ask('GET', `/v1/threads/${id}`)).toMatchObject({ status: 404 })

  // The address has a capital here and none in the test of ending accounts, and the invite reaches
  // the same person both times.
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
    // Joining again gives the same answer and leaves the revision at 1, so the repeat did not
    // count as a second change of the members.
    expect(await ben.ask('POST', `/v1/invites/${invite.id}/join`)).toMatchObject({
      threadId: id,
      role: 'member',
      membershipRevision: 1,
    })
  }
  expect(await eva.ask('POST', `/v1/invites/${invite.id}/join`)).toMatchObject({ error: { code: 'invite_used' } })

  const live = ada.follow(id)
  // The key defaults to the words, so saying the same twice is one message sent again. Revision 1
  // is the one that Ben's joining led to.
  const say = (who: typeof ada, prompt: string, membershipRevision = 1, key = prompt) =>
    who.ask(
      'POST',
      `/v1/threads/${id}/computer`,
      { operation: { kind: 'turn', request: { prompt, operation_key: key } }, membershipRevision },
      { 'idempotency-key': key },
    )
  // The computer isn't running yet either, so this shows which check comes first: an old view of
  // the members is refused before the computer matters.
  expect(await say(ben, 'hello', 0)).toMatchObject({ status: 409, error: { code: 'membership_revision_stale' } })
  expect(await say(ben, 'hello')).toMatchObject({ status: 409, error: { code: 'session_computer_unavailable' } })
  expect(await eva.ask('POST', `/api/computers/${computerId}/start`, {})).toMatchObject({ status: 404 })
  expect(await ben.ask('POST', `/api/computers/${computerId}/start`, {})).toEqual({ status: 200 })
  const long = 'approve ls'
  // Both requests are under way at the same time with one key. They must end in one turn and get
  // equal answers, or Ben would be heard twice.
  const [first, again] = await Promise.all([say(ben, long), say(ben, long)])
  expect(first).toMatchObject({ threadId: id, queued: { state: 'started' } })
  expect(again).toEqual(first)
  // Ben's turn is still waiting for its approval, which keeps it running long enough for these
  // words to be queued behind it.
  expect(await say(ada, 'and I')).toMatchObject({ queued: { state: 'queued' } })
  // Words between people wait for nobody, and nobody answers them.
  const { engineTurnId } = first.queued
  // Words for a person come back with the id of the turn that is already running. They start none
  // of their own, which is why three messages lead to two completed turns below.
  expect(await say(ada, '@Ben, look')).toMatchObject({ queued: { state: 'started', engineTurnId } })
  const heard = (name: string) => live.heard.find(({ data }) => does(data) === name)?.data.event.payload
  // `waitFor` tries again only on a failure, so an event that hasn't come yet has to be turned
  // into a rejection.
  const { approval_id: asked } = await vi.waitFor(() => heard('approval.required') ?? Promise.reject(new Error('None')))
  const decide = (who: typeof ada) => {
    const operation = { kind: 'approve', request: { id: asked, decision: 'allow' } }
    return who.ask('POST', `/v1/threads/${id}/computer`, { operation, membershipRevision: 1 })
  }
  // Ben began this turn, yet as a member he can't approve what it asks for. The owner can.
  expect(await decide(ben)).toMatchObject({ status: 403 })
  expect(await decide(ada)).toMatchObject({ status: 200 })
  await vi.waitFor(() => expect(live.heard.filter(({ data }) => does(data) === 'turn.completed')).toHaveLength(2))

  const told = live.heard.map(({ data }) => data)
  // With cursors 1, 2, 3 the expected list is null, 1, 2: all cursors moved by one place, without
  // the last.
  expect(told.map(({ previous_cursor }) => previous_cursor)).toEqual(
    [null, ...told.map(({ cursor }) => cursor)].slice(0, -1),
  )
  // Ada’s words may come before the first turn is told of.
  const order = [...new Set(told.map(does))].filter((one) => one !== 'queue.added')
  // The set keeps the first appearance of each kind, so this compares the order in which kinds
  // first came up, however often they repeat.
  expect(order.slice(0, 4)).toEqual([...['member.joined', 'queue.started', 'turn.started', 'item.completed']])
  const said = told.flatMap(({ event: { payload } }) => (payload?.item?.kind === 'user_message' ? payload.item : []))
  expect(said.map(({ detail, metadata }) => [metadata?.author?.name, detail])).toEqual([
    ...[
      ['Ben', long],
      ['Ada', '@Ben, look'],
      ['Ada', 'and I'],
    ],
  ])
  expect(heard('approval.decided')?.author?.name).toBe('Ada')
  // Whoever comes later gets each text whole, and not piece by piece.
  const late = ben.follow(id)
  const isPiece = (one: Envelope) => does(one) === 'item.delta'
  // A late follower gets as many entries as the live one heard, less the `item.delta` ones.
  await vi.waitFor(() => expect(late.heard).toHaveLength(told.filter((one) => !isPiece(one)).length))
  expect(late.heard.at(-3)?.data.event.payload?.item?.detail).toBe('You said: and I')
  const whole = await ben.ask('GET', `/v1/threads/${id}/envelopes`)
  // Without `stream=1` the same entries come as one answer, and `more` says that nothing is left
  // to fetch.
  expect(whole).toEqual({ status: 200, envelopes: late.heard.map(({ data }) => data), more: false })
  const { result } = await ben.ask('GET', `/v1/threads/${id}/computer`)
  expect(result.items.at(-1).detail).toBe('You said: and I')

  // Both removals send the same revision, so the 403 for Ben comes from his role and not from an
  // old view.
  const revision = { 'if-match': '"1"' }
  expect(await ben.ask('DELETE', `/v1/threads/${id}/people/ada`, undefined, revision)).toMatchObject({ status: 403 })
  expect(await ada.ask('DELETE', `/v1/threads/${id}/people/ben`, undefined, revision)).toMatchObject({ status: 200 })
  // Removing Ben must also close the stream he has open. If it stayed open, this would wait until
  // the test times out.
  await late.ended
  expect(late.heard.at(-1)).toEqual({ name: 'membership.changed', data: { reason: 'removed' } })
  // The body is spread into the answer, so nothing besides the status means that no conversation
  // is listed for him any more.
  expect(await ben.ask('GET', '/v1/threads/summary')).toEqual({ status: 200 })
  // The same call worked twice while he was a member. Once he is removed, the used invite doesn't
  // let him back in.
  expect(await ben.ask('POST', `/v1/invites/${invite.id}/join`)).toMatchObject({ error: { code: 'invite_used' } })
})

test('whatever is killed, each message is heard once, in order, and what was cut says so', async () => {
  const cloud = await testCloud()
  let platform = await cloud.start()
  const { accessToken } = await signInAs('Ada', platform.url)
  // Made anew for each call, because `platform` is replaced during the test and a client keeps the
  // address it was made with. The access token stays the same across the restarts.
  const client = () => around(platform).client(accessToken)
  const { id, computerId } = await client().ask('POST', '/v1/threads', {})
  expect(await client().ask('POST', `/api/computers/${computerId}/start`, {})).toEqual({ status: 200 })

  const prompts = Array.from({ length: 12 }, (_, at) => `count 20 10\nsay message ${at}`)
  for (const [at, prompt] of prompts.entries()) {
    // The key belongs to the message and not to the attempt. If a message was taken but its answer
    // got lost, sending it again must not add it a second time.
    const operation = { kind: 'turn', request: { prompt, operation_key: `key-${at}` } }
    // As a page does: the same message again until somebody has taken it.
    await vi.waitFor(async () => {
      const answer = await client().ask('POST', `/v1/threads/${id}/computer`, { operation })
      // A killed computer has to be started again before it takes words. The expectation below
      // still fails for this attempt, and that is what makes `waitFor` send the message again.
      if (answer.status === 409) await client().ask('POST', `/api/computers/${computerId}/start`, {})
      expect(answer.status).toBe(200)
    })
    // Messages 1, 4, 7 and 10 are followed by a kill, and 2, 5, 8 and 11 by a restart of the
    // platform. After the others nothing is disturbed.
    if (at % 3 === 1) await cloud.kill()
    if (at % 3 === 2) {
      await platform.stop()
      platform = await cloud.start()
    }
  }
  const record = client().follow(id)
  const events = () => record.heard.map(({ data }) => data.event)
  // Turns that were cut must come to an end too: twelve messages, twelve completed turns.
  await vi.waitFor(() => expect(events().filter(({ event }) => event === 'turn.completed')).toHaveLength(12), 60_000)
  const said = events().flatMap(({ event, payload }) => {
    const { kind, detail } = payload?.item ?? {}
    return event === 'item.completed' && kind === 'user_message' ? [detail] : []
  })
  // Compared as a whole list, so a lost, doubled or swapped message fails here.
  expect(said).toEqual(prompts)
  const cursors = record.heard.map(({ data }) => data.cursor)
  // The set drops doubles and the sort is by number, as the default one would put 10 before 9.
  // Only strictly rising cursors pass.
  expect(cursors).toEqual([...new Set(cursors)].sort((a, b) => a - b))
}, 180_000)

test('the agent may do what the owner has chosen for all conversations, from that moment on', async () => {
  const { person } = around(await (await testCloud()).start())
  const ada = await person('Ada')
  const { id, computerId } = await ada.ask('POST', '/v1/threads', {})
  await ada.ask('POST', `/api/computers/${computerId}/start`, {})
  const choose = (profile: string) =>
    ada.ask('PATCH', '/api/policy-settings', { scope: 'account', settings: { profile } })
  const say = (prompt: string) =>
    ada.ask('POST', `/v1/threads/${id}/computer`, {
      operation: { kind: 'turn', request: { prompt, operation_key: prompt } },
    })
  const { heard } = ada.follow(id)
  const happened = (name: string) => heard.filter(({ data }) => does(data) === name).length

  // This turn doesn't end by itself, so the choice below is made while the agent is at work.
  await say('hang until asked')
  await vi.waitFor(() => expect(happened('turn.started')).toBe(1))
  expect(await choose('everything')).toMatchObject({ status: 422 })
  expect(await choose('full_access')).toMatchObject({ policySettings: { account: { profile: 'full_access' } } })
  const there = async () => (await ada.ask('GET', `/v1/threads/${id}/computer`)).result
  // The choice reaches the running computer a little later than the answer to `choose`, so it has
  // to be waited for.
  await vi.waitFor(async () => expect((await there()).thread.permission_posture).toBe('full_access'))
  const stop = { kind: 'stop', request: { turnId: (await there()).turns.at(-1).id } }
  await ada.ask('POST', `/v1/threads/${id}/computer`, { operation: stop })
  await say('approve one')
  // The stopped turn counts as completed, and “approve one” is the second. It got there without
  // anybody deciding anything.
  await vi.waitFor(() => expect(happened('turn.completed')).toBe(2))
  await choose('ask')
  await say('approve two')
  // Counted from the beginning: had “approve one” asked as well, there would be two.
  await vi.waitFor(() => expect(happened('approval.required')).toBe(1))
  const { items } = await ada.ask('GET', '/v1/work/account')
  expect(items).toMatchObject([{ threadId: id, needsYou: { total: 1 }, session: { engine: { status: 'running' } } }])
})

test('an account lists each of its conversations once, page by page', async () => {
  const { person } = await start()
  const ada = await person('Ada')
  const ids: string[] = []
  for (let more = 0; more < 60; more++) ids.push((await ada.ask('POST', '/v1/threads', {})).id)
  const first = await ada.ask('GET', '/v1/work/account')
  const second = await ada.ask('GET', `/v1/work/account?cursor=${first.nextCursor}`)
  const listed = [...first.items, ...second.items].map(({ threadId }) => threadId)
  // Sixty conversations make a full page of 50 and a last one of 10.
  expect([first.items.length, second.hasMore]).toEqual([50, false])
  // Both sides are sorted, so the order of the list isn't checked here, but one that is missing or
  // listed twice is noticed.
  expect(listed.sort()).toEqual(ids.sort())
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
  // The same `attemptId` as in the refused request above, which therefore did not use it up.
  const { authorizationUrl } = (await begin('http://127.0.0.1:9/auth/callback')) as { authorizationUrl: string }
  const page = await (await fetch(authorizationUrl)).text()
  // The name of the device comes from the program that asks, so the page must show it as text and
  // not take it as markup.
  expect(page).toContain('&#60;b&#62;desk&#60;/b&#62;')
  expect(await answerSignIn(authorizationUrl, null)).toEqual({
    to: null,
    page: expect.stringContaining('Not signed in'),
  })
  // A no is final: the same address can't be used for a yes afterwards.
  expect((await answerSignIn(authorizationUrl, 'Ada')).page).toContain('This sign-in is over')

  // `host` is a forbidden header name for `fetch` by its standard, so this goes through
  // `node:http`. Even the open health route refuses a foreign name.
  const status = await new Promise((done) =>
    request(`${platform.url}/health`, { headers: { host: 'evil.test' } }, (answer) => done(answer.statusCode)).end(),
  )
  expect(status).toBe(421)
})

test('a person’s records have the form that the application reads', async () => {
  const { person } = await start()
  const ada = await person('Ada')
  expect(UserDataExport.parse(await ada.ask('GET', '/api/data/export')).export.profile.id).toBe('ada')
  // Looking, scheduling and cancelling all answer with the same record, so one helper parses the
  // three.
  const deletion = async (method: string, body?: object) =>
    AccountDeletion.parse((await ada.ask(method, '/api/data/delete-account', body)).deletion).status
  expect(await deletion('GET')).toBe('not_scheduled')
  expect(await deletion('POST', { reason: 'user_requested', gracePeriodDays: 30 })).toBe('scheduled')
  expect(await deletion('DELETE')).toBe('canceled')
  expect(await ada.ask('PATCH', '/api/me/preferences', { productTelemetryEnabled: false })).toMatchObject({
    status: 200,
  })
})

test('an account ends after its thirty days, with all that was only this person’s', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const clock = createTestClock(Date.now())
  // The key outlives the 31 days that pass here. With a shorter life, the 401 below could come
  // from an expired key instead of an ended account.
  const { person, platform } = await start({ clock, folder, accessMs: 90 * 86_400_000 })
  const [ada, ben] = [await person('Ada'), await person('Ben')]
  const { id: own, computerId } = await ada.ask('POST', '/v1/threads', { title: 'Secret' })
  // No computer can be launched here, so its disk is made by hand at the place where the platform
  // looks for it.
  const disk = join(folder, 'computers', computerId)
  mkdirSync(disk, { recursive: true })
  // Asked for its effect: afterwards Ada's repositories have a folder, whose removal is checked
  // later.
  await ada.ask('GET', '/api/integrations/github/bindings')
  const code = join(folder, 'repositories', 'ada')
  expect(existsSync(code)).toBe(true)
  const { id: common } = await ben.ask('POST', '/v1/threads', { title: 'Harbour' })
  // Each is a guest in the other's conversation, so that both cases are covered: the owner leaves
  // for good, or a member does.
  for (const [who, id, email] of [
    [ben, common, 'ada'],
    [ada, own, 'ben'],
  ] as const) {
    await who.ask('POST', `/v1/threads/${id}/people`, { email: `${email}@ridavuz.test`, role: 'member' })
    const guest = who === ben ? ada : ben
    const [invite] = (await guest.ask('GET', '/v1/invites')).invites
    await guest.ask('POST', `/v1/invites/${invite.id}/join`)
  }
  const deletion = { reason: 'user_requested', gracePeriodDays: 30 }
  await ada.ask('POST', '/api/data/delete-account', deletion)
  await clock.advance(29 * 86_400_000)
  expect(await ada.ask('GET', `/v1/threads/${own}`)).toMatchObject({ status: 200 })
  // 29 and 2 days make 31, just past the thirty. The check before this one shows that nothing ends
  // early.
  await clock.advance(2 * 86_400_000)
  expect(await ada.ask('GET', '/api/me')).toMatchObject({ status: 401 })
  // Ben was a member there, but the conversation ends with its owner. The one he owns stays, with
  // Ada gone from its people.
  expect(await ben.ask('GET', `/v1/threads/${own}`)).toMatchObject({ status: 404 })
  const { people } = await ben.ask('GET', `/v1/threads/${common}/people`)
  expect([people.map(({ userId }: { userId: string }) => userId), existsSync(disk), existsSync(code)]).toEqual([
    ['ben'],
    false,
    false,
  ])
  await platform.stop()
  // Read as raw bytes, because a deleted row can leave its text behind in a database file. The
  // platform is stopped first, so the store is closed by then.
  expect(readFileSync(join(folder, 'platform.db')).includes('Secret')).toBe(false)
  // A disk that belongs to no conversation any more, as if its removal had been cut short. The
  // next start has to clear it away.
  mkdirSync(disk)
  await (await start({ folder })).platform.stop()
  expect(existsSync(disk)).toBe(false)
})

test('a ticket spends until it has reached its limit, goes on when it may, and is done in the end', async () => {
  const clock = createTestClock(Date.now())
  const { person } = await start({ clock })
  const [ada, ben] = [await person('Ada'), await person('Ben')]
  const { repositories } = await ada.ask('GET', '/api/maintainer/repositories')
  const { id, repo, revision } = repositories[0]
  const path = `/api/maintainer/repositories/${id}`
  expect(await ben.ask('GET', `${path}/tickets`)).toMatchObject({ status: 404 })
  // Follows the second ticket. What isn't named here, such as `id` and `revision`, stays in the
  // result for the requests below.
  const look = async () => {
    const { tickets, spentTodayUsd } = await ada.ask('GET', `${path}/tickets`)
    const { issue, state, spentUsd, limitUsd, result, ...ticket } = tickets[1]
    return { ...ticket, stands: [state, spentUsd, limitUsd, spentTodayUsd], result: result?.url }
  }
  expect((await look()).stands).toEqual(['running', 0.62, 2, 4.65])
  await clock.advance(100_000)
  const waits = await look()
  // Spending stops exactly at the limit: 0.62 + 1.38 = 2, and the day's sum grows by the same,
  // 4.65 + 1.38 = 6.03.
  expect(waits.stands).toEqual(['needs_you', 2, 2, 6.03])
  const allow = (seen: number) =>
    ada.ask('POST', `/api/maintainer/tickets/${waits.id}/allowance`, { addUsd: 2 }, { 'if-match': `"${seen}"` })
  // An allowance must name the revision it was decided on. The refused one changes nothing, so the
  // current revision still holds for the next line.
  expect(await allow(waits.revision - 1)).toMatchObject({ status: 409, error: { code: 'stale_revision' } })
  expect((await allow(waits.revision)).status).toBe(200)
  await clock.advance(100_000)
  // The limit is now 2 + 2 = 4, but the work is done at 3, so the day's sum grows by 1 to 7.03 and
  // the rest stays unspent.
  expect(await look()).toMatchObject({
    stands: ['ready', 3, 4, 7.03],
    result: `https://github.com/${repo}/pull/412`,
  })

  const limit = { perTicketUsd: 3, perDayUsd: 30 }
  // This is the repository's own revision, read before the ticket went on. It is still current, so
  // neither the spending nor the allowance has moved it.
  const changed = await ada.ask('PUT', `${path}/limit`, limit, { 'if-match': `"${revision}"` })
  expect(changed.repository).toMatchObject({ revision: revision + 1, limit: { ...limit, changedBy: 'Ada' } })
})
