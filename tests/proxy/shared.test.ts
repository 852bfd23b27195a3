/*
 * Has two signed-in people share one conversation on a test platform, each through a host and
 * session of their own. Ada makes the conversation and invites Ben, who can open it only after
 * joining. They then write at the same time, reconnect, and compare what they see, until Ada
 * removes Ben.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { signInAs } from '#platform/testing/person.ts'
import { createThreadSession, joinInvite } from '#renderer/foundation/thread/session.ts'
import { testCloud } from '#tests/helpers/cloud.ts'
import { hostOverHttp } from './hostOverHttp.ts'

test('two people in one conversation see the same, each message by who wrote it, until one has to go', async () => {
  const platform = await (await testCloud()).start()
  // Each host carries the token of its own sign-in, which is how the platform can tell the two
  // apart.
  const hostOf = async (name: string) => hostOverHttp(platform.url, (await signInAs(name, platform.url)).accessToken)
  const [adas, bens] = [await hostOf('Ada'), await hostOf('Ben')]
  const made = await adas.request({
    target: 'platform',
    method: 'POST',
    path: '/v1/threads',
    body: { title: 'Harbour' },
  })
  const { id, computerId } = made.body as { id: string; computerId: string }
  await adas.request({ target: 'platform', method: 'POST', path: `/api/computers/${computerId}/start`, body: {} })

  async function open(host: typeof adas, me: string) {
    const session = createThreadSession({ host, threadId: id, conversationId: id, me, accountId: me })
    // Registered before the start, so the session is stopped even if starting or going live fails.
    onTestFinished(session.stop)
    await session.start()
    const state = session.store.getState
    await vi.waitFor(() => expect(state().connection.state).toBe('live'))
    /** What was said, by whom. */
    const shown = () =>
      state().entries.all.flatMap((entry) => {
        // A person's message is shown with its author's name, a reply as bare text; entries of
        // other kinds are dropped.
        if (entry.kind === 'person') return `${entry.author?.name}: ${entry.text}`
        return entry.kind === 'reply' ? entry.text : []
      })
    return { ...session, state, shown }
  }
  const ada = await open(adas, 'ada')
  expect(await ada.commands.invite('ben@ridavuz.test', 'member')).toMatchObject({ kind: 'done' })
  const invites = await bens.request({ target: 'platform', method: 'GET', path: '/v1/invites' })
  const [invite] = (invites.body as { invites: { id: string }[] }).invites
  expect(await joinInvite(bens, invite!.id, 'ben')).toMatchObject({ kind: 'joined', joined: { threadId: id } })
  const ben = await open(bens, 'ben')

  // The counting keeps the turn busy, so Ada's message has to queue, and Ben must see it waiting
  // under her name.
  const long = 'count 30 20'
  expect(await ben.commands.sendMessage(long)).toMatchObject({ kind: 'sent' })
  expect(await ada.commands.sendMessage('I am')).toMatchObject({ kind: 'queued' })
  await vi.waitFor(() => expect(ben.state().queue).toMatchObject([{ text: 'I am', author: { name: 'Ada' } }]))
  // The reply is "1 2 3" and so on up to 30, with a space after the last number too.
  const all = [
    `Ben: ${long}`,
    Array.from({ length: 30 }, (_, at) => `${at + 1} `).join(''),
    'Ada: I am',
    'You said: I am',
  ]
  await vi.waitFor(() => expect([ada.shown(), ben.shown()]).toEqual([all, all]))
  // One side reloads its stream and the other stops and starts its session. Neither may lose an
  // entry or show one twice afterwards.
  await ada.stream.reload()
  ben.stop()
  await ben.start()
  await vi.waitFor(() => expect([ada, ben].map(({ state }) => state().connection.state)).toEqual(['live', 'live']))
  expect([ada.shown(), ben.shown()]).toEqual([all, all])

  expect(await ada.commands.removePerson('ben')).toMatchObject({ kind: 'done' })
  await vi.waitFor(() => expect(ben.state().connection.state).toBe('blocked'))
  // Ben keeps on his page what he had already seen, while Ada's list of people holds only herself.
  expect([ben.shown(), [...ada.state().people.keys()]]).toEqual([all, ['ada']])
})
