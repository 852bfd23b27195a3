/*
 * Runs whole calls through the voice handlers, with a fake shell, token answers made up by a fake
 * fetch, and sockets that only record what they are sent. start() stores a key and chooses a
 * provider; after that a test borrows the microphone, begins the call, feeds in provider messages
 * with hear() and reads what the page was sent with frames(). The microphone has to be borrowed
 * before the call, or the call is refused. Tests change the shared world and context midway to see
 * how a running call or a waiting command takes it.
 */
import { expect, it } from 'vitest'
import type { LiveVoiceProvider, LiveVoiceSettingsCommand } from '#core/records/voice.ts'
import { createFakeShell } from '#desktop/fake/fakeShell.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { createSecureFiles } from '#main/prefs/secureFiles.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { SocketEvents } from './calls.ts'
import { createVoice } from './voice.ts'

const id = '0b5ee9a0-6f0e-4f5f-8a57-3f1f5a6a8c11'
const key = 'a-key-of-the-person'

/** A window of somebody who has a key for a provider and is about to call. */
async function start(provider: LiveVoiceProvider = 'openai', model = 'gpt-realtime-2.1') {
  const shell = createFakeShell()
  // The fakes read this anew at each use, so a test can change the person or have tokens refused
  // at a chosen moment.
  const world = { person: 'ada' as string | null, tokenStatus: 200, asked: [] as string[] }
  const sockets: { url: string; authorization: string; said: unknown[]; closed: boolean; events: SocketEvents }[] = []
  const voice = createVoice({
    ...{ shell, clock: shell.clock, userData: temporaryFolder(), environment: {}, isAppUrl: () => true },
    ...createSecureFiles({ shell, secrets: { registerSecret() {} } }),
    // Folder and person are copied when the fence is raised and compared with the current ones
    // later. The names passed to holds are ignored: a change of either breaks it.
    fence: (context) => {
      const { folder } = context
      const { person } = world
      return {
        ...{ folder, person, engine: null, connection: null },
        holds: () => !context.window.closed && context.folder === folder && world.person === person,
      }
    },
    accountIncarnation: () => null,
    vuzezName: () => 'Moby',
    fetch: async (url, init) => {
      world.asked.push(`${url} ${JSON.stringify(init?.headers)}`)
      // In seconds and at most 51 ahead, so it comes before the minute that the token code counts
      // for itself.
      const expires_at = Math.ceil(shell.clock.now() / 1000) + 50
      // One answer suits every provider that is asked: google's reader takes name, the other takes
      // value and expires_at.
      return new Response(JSON.stringify({ value: 'token', expires_at, name: 'token' }), { status: world.tokenStatus })
    },
    async openSocket(url, authorization, events) {
      const socket = { url, authorization, events, said: [] as unknown[], closed: false }
      sockets.push(socket)
      return {
        ...{ isOpen: true, waiting: 0 },
        send: (text) => void socket.said.push(JSON.parse(text)),
        close: () => void (socket.closed = true),
      }
    },
  })
  const { handlers } = voice
  const window = await shell.openWindow()
  // The same object serves all handlers of a test, so setting its folder later is seen by fences
  // raised before.
  const context = { window, folder: '/a', subscriptions: new Map() } as unknown as WindowContext
  const set = (command: LiveVoiceSettingsCommand) => handlers['vl:live-voice-settings'](context, command)
  await set({ command: 'setKey', provider, key, ...(provider === 'alibaba' && { workspace: 'mine' }) })
  await set({ command: 'select', enabled: true, provider, model })
  // The press comes first because the microphone is lent only after a gesture. Recording at once
  // makes the grant live, and the result tells whether that was allowed.
  async function borrow() {
    shell.pageOf(window).pressed()
    await handlers['vl:voice-start'](context)
    return shell.records(window)
  }
  const call = () => handlers['vl:voice-call-start'](context, id, provider, model)
  const frames = () =>
    shell
      .pageOf(window)
      .pushed('vl:voice-call-frame')
      .map(([frame]) => frame)
  // Messages go to the socket opened last, as text, so there must have been a call before.
  const hear = (...messages: object[]) => {
    for (const message of messages) sockets.at(-1)!.events.heard(JSON.stringify(message))
  }
  return { shell, world, sockets, handlers, context, set, borrow, call, frames, hear }
}

it('keeps keys to itself, each with its account, and takes only what fits', async () => {
  const { set, world } = await start()
  const shown = await set({ command: 'get' })
  expect(shown).toMatchObject({ ok: true, settings: { enabled: true, keys: { openai: true, google: false } } })
  expect(JSON.stringify(shown)).not.toContain(key)
  const refused = { ok: false, reason: 'invalid' }
  // Three misfits: alibaba without a workspace, openai with one, and a model that is listed under
  // another provider.
  expect(await set({ command: 'setKey', provider: 'alibaba', key })).toEqual(refused)
  expect(await set({ command: 'setKey', provider: 'openai', key, workspace: 'w' })).toEqual(refused)
  expect(await set({ command: 'select', enabled: true, provider: 'google', model: 'gpt-realtime-2.1' })).toEqual(
    refused,
  )
  await set({ command: 'setKey', provider: 'alibaba', key, workspace: 'w' })
  // The workspace goes together with its key.
  expect(await set({ command: 'clearKey', provider: 'alibaba' })).toMatchObject({ settings: { workspace: null } })
  // Not awaited yet: the command is raised for ada, but its turn comes only after the person has
  // gone. It must then write nothing, which the last line shows by finding the key still there.
  const waiting = set({ command: 'clearKey', provider: 'openai' })
  world.person = null
  expect(await waiting).toEqual({ ok: false, reason: 'changed' })
  // Nobody signed in has a file of their own, and with nothing in it the usual settings are shown.
  expect(await set({ command: 'get' })).toMatchObject({ settings: { enabled: false, keys: { openai: false } } })
  world.person = 'ada'
  expect(await set({ command: 'get' })).toMatchObject({ settings: { keys: { openai: true } } })
})

it('calls with a token in place of the key, greets by name, and lets the person cut in', async () => {
  const { world, sockets, handlers, context, borrow, call, frames, hear } = await start()
  // Without the microphone the call is refused before any token is asked for.
  expect([await call(), world.asked]).toEqual([false, []])
  await borrow()
  // The second call comes while the first is still on.
  expect([await call(), await call()]).toEqual([true, false])
  const [socket] = sockets
  expect([socket!.url, socket!.authorization]).toEqual([
    'wss://api.openai.com/v1/realtime?model=gpt-realtime-2.1',
    'Bearer token',
  ])
  socket!.events.opened()
  hear({ type: 'session.updated' })
  expect(JSON.stringify(socket!.said)).toContain('You are Moby,')

  const sound = { type: 'response.output_audio.delta', item_id: 'i', delta: 'AAAA'.repeat(2) }
  hear({ type: 'response.created', response: { id: 'r' } }, sound)
  handlers['vl:voice-call-truncate'](context, id, 'other', 5)
  handlers['vl:voice-call-truncate'](context, id, 'i', 1500)
  handlers['vl:voice-call-send'](context, id, 'AAA=')
  // The first two messages were sent before these. The truncation of 'other' leaves no trace; only
  // the item whose sound has come is cut short at the provider.
  expect(socket!.said.slice(2)).toEqual([
    { type: 'conversation.item.truncate', item_id: 'i', content_index: 0, audio_end_ms: 1500 },
    { type: 'input_audio_buffer.append', audio: 'AAA=' },
  ])
  const output = [{ id: 'i', role: 'assistant', content: [{ type: 'output_audio', transcript: 'Cut' }] }]
  const done = { type: 'response.done', response: { id: 'r', status: 'completed', output } }
  // The interruption cuts both response r and item i, so neither the repeated sound nor the text
  // 'Cut' in the finished response may reach the page.
  hear({ type: 'input_audio_buffer.speech_started' }, sound, done)
  const heard = { type: 'conversation.item.input_audio_transcription.completed', item_id: 'u', transcript: ' Stop ' }
  // The receiver makes a frame of each, yet the page is to get segment u once, with the spaces
  // trimmed.
  hear(heard, heard)
  // 1000 is the normal close of a WebSocket and gives 'ended'; the 1006 used further down means a
  // broken line and gives 'error'.
  socket!.events.closed(1000)
  expect(frames()).toEqual([
    { id, kind: 'ready' },
    { id, kind: 'audio', data: 'AAAAAAAA', item: 'i' },
    { id, kind: 'interrupted' },
    { id, kind: 'transcript', role: 'user', segment: 'u', text: 'Stop' },
    { id, kind: 'ended' },
  ])
  expect(socket!.closed).toBe(true)
})

type World = Awaited<ReturnType<typeof start>>

// Each row names what happens during a call, the kind of its last frame, and the act that brings
// it about. Clearing google's key touches nothing that an openai call uses, yet the write alone
// ends the call.
it.each<[string, 'ended' | 'error', (world: World) => unknown]>([
  ['the microphone goes back', 'ended', ({ handlers, context }) => handlers['vl:voice-stop'](context)],
  ['settings change', 'ended', ({ set }) => set({ command: 'clearKey', provider: 'google' })],
  [
    'the window shows another folder',
    'ended',
    ({ context, shell }) => {
      // The call's fence was raised under '/a' and stops holding now. The second that passes gives
      // the call time to find out.
      context.folder = '/b'
      return shell.clock.advance(1000)
    },
  ],
  ['the provider never becomes ready', 'error', ({ shell }) => shell.clock.advance(30_000)],
  ['the line breaks', 'error', ({ sockets }) => sockets[0]!.events.closed(1006)],
  [
    'no sound comes',
    'error',
    ({ hear }) => hear({ type: 'session.updated' }, { type: 'response.audio.delta', item_id: 'i', delta: 'AA==' }),
  ],
])('a call is over when %s', async (_, kind, act) => {
  const world = await start()
  await world.borrow()
  await world.call()
  await act(world)
  expect(world.frames().at(-1)).toEqual({ id, kind })
  // However the call ends, its socket must be closed and nothing of it may stay subscribed in the
  // window's context.
  expect([world.sockets[0]!.closed, world.context.subscriptions.size]).toEqual([true, 0])
})

// Two things differ by provider: the host and the authorization. For alibaba the workspace 'mine'
// becomes part of the host, and the key stands where the others have a token.
it.each<[LiveVoiceProvider, string, string, string]>([
  ['google', 'gemini-4-live', 'generativelanguage.googleapis.com', 'Token token'],
  ['xai', 'grok-voice-latest', 'api.x.ai', 'Bearer token'],
  ['alibaba', 'qwen-audio-3.1-realtime-plus', 'mine.ap-southeast-1.maas.aliyuncs.com', `Bearer ${key}`],
])('%s is asked in its own way', async (provider, model, host, authorization) => {
  const { borrow, call, sockets } = await start(provider, model)
  await borrow()
  expect(await call()).toBe(true)
  expect([new URL(sockets[0]!.url).host, sockets[0]!.authorization]).toEqual([host, authorization])
})

it('a refused key begins no call', async () => {
  const { world, borrow, call, frames } = await start()
  // The microphone is lent as usual, so the refusal comes from the token request alone. The page
  // gets an error frame besides the false answer.
  world.tokenStatus = 401
  await borrow()
  expect([await call(), frames()]).toEqual([false, [{ id, kind: 'error' }]])
})
