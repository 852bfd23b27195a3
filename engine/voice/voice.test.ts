import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { expect, it, onTestFinished } from 'vitest'
import { createRun } from '#engine/run/run.ts'
import type { NamedVoice } from '#engine/settings/file.ts'
import { voiceRoutes } from './routes.ts'
import { createVoice, type VoiceNeeds } from './voice.ts'

const run = createRun({ environment: process.env, keys: [], hidden: [] })
const command = (script: string): [string, ...string[]] => [process.execPath, '-e', script]

/** As somebody writes it who doesn't know yet how much it will be. */
const endlessWav = (samples: string) =>
  `RIFF\xff\xff\xff\xffWAVEfmt \x10\x00\x00\x00\x01\x00\x01\x00\x80\x3e\x00\x00\x00\x7d\x00\x00\x02\x00\x10\x00data\xff\xff\xff\xff${samples}`

function start({ voice = {}, ...given }: Partial<VoiceNeeds> & { voice?: NamedVoice }) {
  const routes = voiceRoutes(
    createVoice({
      ...{ run, folder: tmpdir(), log() {} },
      file: { read: () => ({ provider: null, model: null, providers: new Map(), agents: new Map(), voice }) },
      catalog: { connections: () => [], routeTo: async () => ({ refusal: 'none' }), noteCheck() {} },
      ...given,
    }),
  )
  return async (method: string, path: string, body?: object) => {
    const route = routes.find((one) => one.method === method && one.path === path)!
    const request = { params: {}, query: new URLSearchParams(), headers: {}, signal: new AbortController().signal }
    return (await route.handle({ ...request, body })).body as Record<string, unknown>
  }
}

const hears = (ask: ReturnType<typeof start>, samples = 'words') =>
  ask('POST', '/v1/voice/transcribe', { audio_base64: Buffer.from(endlessWav(samples), 'latin1').toString('base64') })

it('hears and speaks by programs of the person’s own, which find all on their input', async () => {
  const ask = start({
    voice: {
      listen: command(`process.stdin.on('data', (wav) => console.log(wav.toString('latin1', 44)))`),
      speak: command(
        `process.stdin.on('data', (words) => process.stdout.write(${JSON.stringify(endlessWav(''))} + words, 'latin1'))`,
      ),
    },
  })
  expect(await ask('GET', '/v1/voice')).toMatchObject({ upload_available: true, tts_available: true, tts_voices: [] })
  expect(await hears(ask, ' two words ')).toEqual({ ok: true, text: 'two words' })
  expect(await hears(ask, '  ')).toEqual({ ok: false, reason: 'no_speech' })
  const { audio_base64 } = await ask('POST', '/v1/voice/tts', { text: 'Ahoy' })
  const wav = Buffer.from(audio_base64 as string, 'base64')
  expect([wav.readUInt32LE(4), wav.readUInt32LE(40), wav.toString('latin1', 44)]).toEqual([40, 4, 'Ahoy'])
})

it('sends nobody’s voice to a provider while a program is named, be it that it is missing or fails', async () => {
  const connections = () => [{ id: 'openai', connected: true, known: { hears: 'ear' } }] as never
  const catalog = { connections, routeTo: () => Promise.reject(new Error('asked')), noteCheck() {} }
  const missing = start({ catalog, voice: { listen: ['no-such-ears'] } })
  expect(await missing('GET', '/v1/voice')).toMatchObject({
    ...{ upload_available: false, asr: { kind: 'none', missing: 'no-such-ears' } },
  })
  expect(await hears(missing)).toEqual({ ok: false, reason: 'no_recorder' })
  expect(await hears(start({ catalog, voice: { listen: command('process.exit(1)') } }))).toMatchObject({ ok: false })
})

it('asks the connected provider, hears it out, and notes that it takes the key no more', async () => {
  const nineMinutes = 9 * 60 * 24_000 * 2
  const asked: string[] = []
  const server = createServer(async (request, response) => {
    let body = ''
    for await (const chunk of request) body += chunk
    const { url, headers } = request
    asked.push(`${url} ${headers.authorization} ${/name="model"\r\n\r\n(\w+)/.exec(body)?.[1] ?? body}`)
    if (body.includes('"bo"')) response.writeHead(401).end('No.')
    else if (url === '/audio/speech') {
      response.writeHead(200, { 'content-type': 'audio/wav' }).write(endlessWav(''), 'latin1')
      response.end(Buffer.alloc(nineMinutes))
    } else response.end('{"text":" Heard. "}')
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const known = { hears: 'ear', speaks: { model: 'mouth', voices: ['ada', 'bo'] } }
  const noted: unknown[] = []
  const ask = start({
    catalog: {
      connections: () => [{ id: 'openai', connected: true, known }] as never,
      routeTo: async () => ({ address, key: async () => 'k' }) as never,
      noteCheck: (_, failure) => noted.push(failure?.category),
    },
  })
  expect(await hears(ask)).toEqual({ ok: true, text: 'Heard.' })
  const { audio_base64 } = await ask('POST', '/v1/voice/tts', { text: 'Hi' })
  expect(Buffer.from(audio_base64 as string, 'base64').length).toBe(44 + nineMinutes)
  expect(await ask('POST', '/v1/voice/tts', { text: 'Hi', voice: 'bo' })).toMatchObject({ reason: 'no_provider_auth' })
  expect(asked).toEqual([
    '/audio/transcriptions Bearer k ear',
    '/audio/speech Bearer k {"model":"mouth","input":"Hi","voice":"ada","response_format":"wav"}',
    '/audio/speech Bearer k {"model":"mouth","input":"Hi","voice":"bo","response_format":"wav"}',
  ])
  expect(noted).toEqual(['authentication'])
})
