/**
 * Turns speech into words, and words into speech: by programs that the person's settings file names, or else by a connected
 * provider; in the end `espeak-ng` reads aloud where it is installed. Nothing that is heard or said is ever in a file.
 */
import { type Clock, systemClock } from '#core/clock.ts'
import type { VoiceRefusal } from '#core/engine/voice.ts'
import type { FullCatalog } from '#engine/models/catalog.ts'
import { createFetch } from '#engine/models/mind/fetch.ts'
import type { ModelRoute } from '#engine/models/route.ts'
import type { Run } from '#engine/run/run.ts'
import type { SettingsFile } from '#engine/settings/file.ts'
import { withRealLength } from './wav.ts'

export interface VoiceNeeds {
  run: Pick<Run, 'find' | 'program'>
  file: Pick<SettingsFile, 'read'>
  catalog: Pick<FullCatalog, 'connections' | 'routeTo' | 'noteCheck'>
  /** Where the programs start. */
  folder: string
  clock?: Clock
  log(line: string): void
}

type Command = readonly [string, ...string[]]

export type Heard = { text: string } | { reason: VoiceRefusal }
export type Spoken = { wav: Uint8Array } | { reason: VoiceRefusal }

export type Voice = ReturnType<typeof createVoice>

/** As long as a program may take, and a provider may be silent. */
const patienceMs = 120_000
const mostOfWav = 32 * 1024 * 1024

export function createVoice({ run, file, catalog, folder, log, clock = systemClock }: VoiceNeeds) {
  const fetchPatiently = createFetch({ clock, silenceMs: patienceMs })
  const providerFor = (can: 'hears' | 'speaks') =>
    catalog.connections().find(({ connected, known }) => connected && known?.[can])

  async function installed([name, ...words]: Command) {
    const program = await run.find(name)
    return program === null ? null : { program, words }
  }

  /** A program that is named and not there is no reason to send somebody's voice to a company. */
  async function ears() {
    const { listen } = file.read().voice
    if (listen) {
      const found = await installed(listen)
      return found && { kind: 'program' as const, ...found }
    }
    const provider = providerFor('hears')
    return provider ? { kind: 'provider' as const, id: provider.id, model: provider.known!.hears! } : null
  }

  async function mouth() {
    const { speak } = file.read().voice
    if (speak) {
      const found = await installed(speak)
      return found && { kind: 'program' as const, ...found, voices: [] as string[] }
    }
    const provider = providerFor('speaks')
    if (provider) return { kind: 'provider' as const, id: provider.id, ...provider.known!.speaks! }
    const reader = await installed(['espeak-ng', '--stdin', '--stdout'])
    return reader && { kind: 'reader' as const, ...reader, voices: await voicesOf(reader.program) }
  }

  const known = new Map<string, Promise<string[]>>()
  function voicesOf(program: string) {
    const voices = known.get(program) ?? readVoices(program)
    known.set(program, voices)
    return voices
  }
  async function readVoices(program: string) {
    const { output } = await run.program({ file: program, args: ['--voices'], folder, timeLimit: 5000 })
    // Importance, language, gender, name: the name has lines for its spaces.
    const names = [...output.toString().matchAll(/^ *\d+ +\S+ +\S+ +(\S+)/gm)].map(([, name]) => name!)
    return [...new Set(names.map((name) => name.replaceAll('_', ' ')))].sort((a, b) => a.localeCompare(b))
  }

  async function ask(program: string, words: readonly string[], told: string | Uint8Array, signal: AbortSignal) {
    const limits = { signal, timeLimit: patienceMs, outputLimit: mostOfWav }
    const ended = await run.program({ file: program, args: words, folder, told, ...limits })
    if (ended.how === 'exit' && ended.exitCode === 0) return ended.output
    if (!signal.aborted) log(`${program} has failed (${ended.exitCode ?? ended.how}): ${ended.errors.slice(0, 1000)}`)
    return null
  }

  /** Null: nobody answered, or not what was asked for. */
  async function request(id: string, model: string, path: string, body: FormData | object, signal: AbortSignal) {
    const route = await catalog.routeTo({ provider: id, model })
    if ('refusal' in route) return 'no_provider_auth'
    try {
      const key = await route.key()
      const isForm = body instanceof FormData
      const answer = await fetchPatiently(`${route.address}/${path}`, {
        method: 'POST',
        headers: {
          ...(key && { authorization: `Bearer ${key}` }),
          ...(!isForm && { 'content-type': 'application/json' }),
        },
        body: isForm ? body : JSON.stringify(body),
        signal,
      })
      if (answer.ok) return Buffer.from(await answer.arrayBuffer())
      await answer.body?.cancel()
      log(`${id} answers ${answer.status} to ${path}.`)
      if (answer.status !== 401) return null
      noteRefused(route)
      return 'no_provider_auth'
    } catch (error) {
      if (!signal.aborted) log(`${id} can’t be asked for ${path}: ${String(error)}`)
      return null
    }
  }
  const noteRefused = (route: ModelRoute) =>
    catalog.noteCheck(route, { category: 'authentication', message: 'The provider doesn’t take the key any more.' })

  return {
    async abilities() {
      const [hears, speaks] = await Promise.all([ears(), mouth()])
      return {
        ears: hears && { kind: hears.kind, model: 'model' in hears ? hears.model : null },
        missing: hears ? null : (file.read().voice.listen?.[0] ?? null),
        mouth: speaks,
      }
    },

    /** `wav`: 16 bits, one channel. */
    async listen(wav: Uint8Array, signal: AbortSignal): Promise<Heard> {
      const by = await ears()
      if (!by) return { reason: file.read().voice.listen ? 'no_recorder' : 'no_provider_auth' }
      let said: string | null
      if (by.kind === 'program') said = (await ask(by.program, by.words, wav, signal))?.toString() ?? null
      else {
        const form = new FormData()
        form.set('model', by.model)
        form.set('file', new Blob([wav as Uint8Array<ArrayBuffer>], { type: 'audio/wav' }), 'speech.wav')
        const answer = await request(by.id, by.model, 'audio/transcriptions', form, signal)
        if (answer === 'no_provider_auth') return { reason: answer }
        said = answer && textIn(answer)
      }
      if (said === null) return { reason: 'unavailable' }
      return said.trim() ? { text: said.trim() } : { reason: 'no_speech' }
    },

    async speak(text: string, voice: string | null, signal: AbortSignal): Promise<Spoken> {
      const by = await mouth()
      if (!by) return { reason: 'no_provider_auth' }
      const chosen = voice !== null && by.voices.includes(voice) ? voice : null
      let sound: Uint8Array | null
      if (by.kind === 'provider') {
        const body = { model: by.model, input: text, voice: chosen ?? by.voices[0], response_format: 'wav' }
        const answer = await request(by.id, by.model, 'audio/speech', body, signal)
        if (answer === 'no_provider_auth') return { reason: answer }
        sound = answer
      } else {
        const words = by.kind === 'reader' && chosen ? [...by.words, '-v', chosen] : by.words
        sound = await ask(by.program, words, text, signal)
      }
      const wav = sound && withRealLength(sound)
      return wav ? { wav } : { reason: 'unavailable' }
    },
  }
}

function textIn(answer: Buffer): string | null {
  try {
    const { text } = JSON.parse(answer.toString())
    return typeof text === 'string' ? text : null
  } catch {
    return null
  }
}
