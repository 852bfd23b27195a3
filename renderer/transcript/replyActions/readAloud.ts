/** Reads one reply of the page aloud. Whoever begins silences the others. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Read } from '#core/engine/line.ts'
import type { EngineLines } from '#core/engine/table.ts'
import { ask, type Told } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/**
 * `loading` lasts until the first sound plays. A later wait between portions keeps `playing` or
 * `paused`.
 */
export type ReadingState = 'idle' | 'loading' | 'playing' | 'paused'

export interface Reading {
  /** Pauses and goes on; while nothing is heard yet, it is given up. */
  press(): void
  /**
   * Does nothing once the reading has ended, so it may be called at any time.
   */
  stop(): void
}

interface ReadingNeeds {
  api: Pick<HostApi, 'request'>
  portions: readonly string[]
  voice: string | null
  tell(state: ReadingState): void
  /** It has ended, and this is said of it. */
  fail(words: string): void
}

/** Its message is for the person. */
class Silent extends Error {}

/**
 * The one reading of the page, shared by all callers of `readAloud`; null when none is going on.
 */
let reading: Reading | null = null

export function readAloud({ api, portions, voice, tell, fail }: ReadingNeeds): Reading {
  let state: ReadingState = 'loading'
  /** Null between two portions. */
  let audio: HTMLAudioElement | null = null
  /** Lets go of the one that plays. */
  let release = () => {}
  // Object URLs keep their data until they are revoked. `stop` goes through this set, so the
  // portion fetched ahead is let go as well as the one that plays.
  const urls = new Set<string>()

  function become(next: ReadingState) {
    state = next
    tell(next)
  }
  // The state turns idle first, because the other steps wake code that asks `isOver`. `release`
  // settles the promise `run` may be waiting for in `play`; without it `run` would hang there,
  // since a paused sound doesn't end.
  function stop() {
    if (state === 'idle') return
    become('idle')
    if (reading === own) reading = null
    audio?.pause()
    for (const url of urls) URL.revokeObjectURL(url)
    release()
  }
  const isOver = () => state === 'idle'

  // An answer can arrive after `stop` has already gone through `urls`. Its URL is then revoked
  // here, as nobody else would do it.
  async function soundOf(text: string) {
    const body = { text, format: 'wav' as const, ...(voice && { voice }) }
    const url = URL.createObjectURL(soundIn(await ask(api, 'POST /v1/voice/tts', { body })))
    if (isOver()) URL.revokeObjectURL(url)
    else urls.add(url)
    return url
  }

  const play = (url: string) =>
    new Promise<void>((done, failed) => {
      // Handed out so that `stop` can settle this promise. A sound made while paused isn't
      // started; `press` does that later.
      release = done
      audio = new Audio(url)
      audio.onended = () => done()
      audio.onerror = () => failed(new Error('This is no sound.'))
      if (state !== 'paused') start(audio)
    })

  function start(sound: HTMLAudioElement) {
    sound.play().then(
      () => state === 'loading' && become('playing'),
      // Paused before it could begin.
      (error) => error.name === 'AbortError' || end(error),
    )
  }

  // Stays one portion ahead. With three, the second is asked for once the first has arrived and
  // before it plays, and the third once the second has arrived. After each wait it looks whether
  // it was stopped meanwhile.
  async function run() {
    let next = soundOf(portions[0]!)
    for (let at = 1; at <= portions.length; at++) {
      const url = await next
      if (isOver()) return
      if (at < portions.length) {
        next = soundOf(portions[at]!)
        // Who waits for it hears of it; until then it is no fault of the page.
        next.catch(() => {})
      }
      await play(url)
      if (isOver()) return
      audio = null
      URL.revokeObjectURL(url)
    }
    stop()
  }

  const own: Reading = {
    press() {
      if (state === 'loading') stop()
      else if (state === 'playing') {
        // Between two portions `audio` is null and the state is all that changes; `play` reads it
        // before it starts the next sound.
        become('paused')
        audio?.pause()
      } else if (state === 'paused') {
        become('playing')
        if (audio) start(audio)
      }
    },
    stop,
  }
  // The way out for errors of both `run` and `start`. Whichever comes first stops the reading, and
  // later ones find it over and say nothing.
  function end(error: unknown) {
    if (isOver()) return
    stop()
    fail(error instanceof Silent ? error.message : translate('reply.tts_failed'))
  }

  // The earlier reading is stopped before this one takes its place, so its `idle` is told before
  // this `loading`.
  reading?.stop()
  reading = own
  tell('loading')
  run().catch(end)
  return own
}

const reasons: Record<string, TextKey> = {
  no_provider_auth: 'reply.tts_no_key',
  unavailable: 'reply.tts_unavailable',
  not_found: 'reply.tts_unavailable',
}

/**
 * Turns the answer into a Blob or throws `Silent` with words for the person. A type that doesn't
 * begin with `audio/` is replaced by `audio/wav`.
 */
function soundIn({ body, answer }: Told<Read<EngineLines['POST /v1/voice/tts']>>): Blob {
  const sound = body?.ok && body.audio_base64?.replace(/\s/g, '')
  if (sound) {
    const type = body.mime_type?.trim().toLowerCase() ?? ''
    const bytes = Uint8Array.from(atob(sound), (sign) => sign.charCodeAt(0))
    return new Blob([bytes], { type: type.startsWith('audio/') ? type : 'audio/wav' })
  }
  // No answer at all is treated like a 503. Being away outranks the message in the body, which is
  // used, up to 180 characters, when no reason was found.
  const isAway = [404, 501, 503].includes(answer?.status ?? 503)
  const reason = reasons[body?.reason ?? ''] ?? (isAway ? 'reply.tts_unavailable' : null)
  throw new Silent((!reason && body?.message?.trim().slice(0, 180)) || translate(reason ?? 'reply.tts_failed'))
}
