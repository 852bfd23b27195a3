import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { startPlatform } from '#platform/platform.ts'
import { signInAs } from '#platform/testing/person.ts'
import { createThreadSession, joinInvite } from '#renderer/foundation/thread/session.ts'
import { hostOverHttp } from './hostOverHttp.ts'

test('two people in one conversation see the same, each message by who wrote it, until one has to go', async () => {
  // A turn lasts until the test lets time pass.
  const clock = createTestClock(Date.now())
  const platform = await startPlatform({ clock })
  onTestFinished(() => platform.stop())
  const hostOf = async (name: string) => hostOverHttp(platform.url, (await signInAs(name, platform.url)).accessToken)
  const [adas, bens] = [await hostOf('Ada'), await hostOf('Ben')]
  const made = await adas.request({
    target: 'platform',
    method: 'POST',
    path: '/v1/threads',
    body: { title: 'Harbour' },
  })
  const { id } = made.body as { id: string }

  async function open(host: typeof adas, me: string) {
    const session = createThreadSession({ host, threadId: id, conversationId: id, me, accountId: me })
    onTestFinished(session.stop)
    await session.start()
    const state = session.store.getState
    await vi.waitFor(() => expect(state().connection.state).toBe('live'))
    /** What was said, by whom. */
    const shown = () =>
      state().entries.all.flatMap((entry) => {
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

  expect(await ben.commands.sendMessage('Is anybody there, at this late hour?')).toMatchObject({ kind: 'sent' })
  expect(await ada.commands.sendMessage('I am')).toMatchObject({ kind: 'queued' })
  await vi.waitFor(() => expect(ben.state().queue).toMatchObject([{ text: 'I am', author: { name: 'Ada' } }]))
  const all = [
    'Ben: Is anybody there, at this late hour?',
    'You said: Is anybody there, at this late hour?',
    'Ada: I am',
    'You said: I am',
  ]
  await clock.advance(1000)
  await vi.waitFor(() => expect([ada.shown(), ben.shown()]).toEqual([all, all]))
  await ada.stream.reload()
  ben.stop()
  await ben.start()
  await vi.waitFor(() => expect([ada, ben].map(({ state }) => state().connection.state)).toEqual(['live', 'live']))
  expect([ada.shown(), ben.shown()]).toEqual([all, all])

  expect(await ada.commands.removePerson('ben')).toMatchObject({ kind: 'done' })
  await vi.waitFor(() => expect(ben.state().connection.state).toBe('blocked'))
  expect([ben.shown(), [...ada.state().people.keys()]]).toEqual([all, ['ada']])
})
