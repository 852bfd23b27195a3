/**
 * Spoken conversations between a page and a provider. The connection is here, so that no page ever has its token. A call
 * ends within a second when anything changes that it was begun under.
 */
import type { Clock } from '#core/clock.ts'
import type { Handlers } from '#core/channels/types.ts'
import type { LiveVoiceProvider } from '#core/records/voice.ts'
import type { Off } from '#core/signal.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { type Adapter, adapters } from './adapters.ts'
import type { VoiceAddresses } from './addresses.ts'
import type { Microphone } from './microphone.ts'
import type { Frame } from './receivers.ts'
import type { VoiceSettingsService } from './settings.ts'
import type { createTokens } from './tokens.ts'

/** As the browser has it, and with headers. */
export interface CallSocket {
  readonly isOpen: boolean
  /** Bytes that wait to be sent. */
  readonly waiting: number
  send(text: string): void
  close(): void
}

export interface SocketEvents {
  opened(): void
  /** Null: neither text nor bytes. */
  heard(message: string | Uint8Array | null): void
  failed(): void
  closed(code: number): void
}

/**
 * `authorization` is the finished header value, scheme and token together. The socket has to be
 * handed over before `opened` is reported, since the first message is sent through it.
 */
export type OpenSocket = (url: string, authorization: string, events: SocketEvents) => Promise<CallSocket>

export interface CallNeeds {
  clock: Clock
  microphone: Pick<Microphone, 'isLive' | 'onReturned'>
  settings: Pick<VoiceSettingsService, 'stand' | 'onChange'>
  mint: ReturnType<typeof createTokens>
  addresses: VoiceAddresses
  open: OpenSocket
  /** As the person calls their Vuzez. */
  vuzezName(): string
}

interface Call {
  readonly id: string
  readonly adapter: Adapter
  /**
   * False until the provider is ready. Before that, frames other than `ready` and `error` are
   * dropped and the page can't send.
   */
  live: boolean
  socket: CallSocket | null
  /** That of the last sound. */
  item: string | undefined
  isCurrent(): boolean
  close(kind: 'ended' | 'error'): void
}

/**
 * Counts from the start of the call, so fetching the token and connecting are part of it.
 */
const readyMs = 30_000
const lookMs = 1000
/**
 * One limit for two things: the length of a message that comes in, and the bytes that may wait to
 * go out.
 */
const mostAtOnce = 1_048_576
const mostTranscripts = 10_000

/** An even number of bytes. */
export function isPcmBase64(text: string): boolean {
  // Four characters carry three bytes, less one for each `=`. `AAA=` is 2 bytes and passes; `AAAA`
  // is 3 and `AA==` is 1, and both are refused, as half a 16-bit sample would shift all that
  // follows. Empty text doesn't match and is refused too.
  const [, end] = /^[A-Za-z0-9+/]+(={0,2})$/.exec(text) ?? []
  return end !== undefined && text.length % 4 === 0 && ((text.length / 4) * 3 - end.length) % 2 === 0
}

export function createCalls(needs: CallNeeds) {
  const { clock, microphone, settings } = needs
  // One call for each window. An entry here is also what makes a call count as open: whatever
  // arrives for one that is gone is ignored.
  const calls = new Map<WindowContext, Call>()

  async function start(window: WindowContext, id: string, provider: LiveVoiceProvider, model: string) {
    const { page } = window.window
    // The microphone must already be on, and the id must be free, because the subscription is
    // stored under it.
    if (!microphone.isLive(page) || calls.has(window) || window.subscriptions.has(id)) return false
    const stand = settings.stand(window)
    const ended = new AbortController()
    const { signal } = ended
    const adapter = adapters[provider]
    const receive = adapter.receiver()
    const said = new Set<string>()
    const offs: Off[] = []

    const call: Call = {
      ...{ id, adapter, live: false, socket: null, item: undefined },
      // Everything the call was begun under, asked anew each time: still this window's call, the
      // window open, the settings unchanged, the microphone on.
      isCurrent: () => calls.get(window) === call && !window.window.closed && stand.holds() && microphone.isLive(page),
      close(kind) {
        // The entry is removed first, so the abort below, which calls `close` again through its
        // listener, ends here. The page thus gets one closing frame, whichever reason came first.
        if (calls.get(window) !== call) return
        calls.delete(window)
        // The id may belong to somebody else by now, and that subscription must stay.
        if (window.subscriptions.get(id) === ended) window.subscriptions.delete(id)
        for (const off of offs) off()
        ended.abort()
        call.socket?.close()
        if (!page.closed) page.push('vl:voice-call-frame', { id, kind })
      },
    }
    calls.set(window, call)
    window.subscriptions.set(id, ended)
    // The other way round: when the window's subscription is aborted from outside, the call ends
    // with it.
    signal.addEventListener('abort', () => call.close('ended'))

    // True while the call goes on. After closing it gives undefined, and so `lookAgain` plans no
    // further look.
    const look = () => call.isCurrent() || call.close('ended')
    let cancelLook: Off = () => {}
    const lookAgain = () => {
      cancelLook = clock.after(lookMs, () => look() && lookAgain())
    }
    lookAgain()
    const cancelReady = clock.after(readyMs, () => call.close('error'))
    // `cancelLook` is wrapped because each look replaces it; handed over directly, it would cancel
    // the first timer and leave the current one running.
    offs.push(() => cancelLook(), cancelReady, settings.onChange(look), microphone.onReturned(look))

    function take(frame: Frame): boolean {
      if (frame.kind === 'error') {
        call.close('error')
        return false
      }
      if (frame.kind === 'ready') {
        // A repeated `ready` must not greet a second time.
        if (call.live) return true
        // Sent while `live` is still false, so the greeting goes out ahead of any sound from the
        // page.
        for (const message of adapter.greet(greeting(needs.vuzezName()))) send(call, message)
        cancelReady()
        call.live = true
      } else if (!call.live) return true
      if (frame.kind === 'transcript') {
        const key = `${frame.role}:${frame.segment}`
        // A segment that comes again for the same role is passed on once. The set grows through
        // the whole call, hence the limit.
        if (said.has(key)) return true
        if (said.size >= mostTranscripts) throw new Error('Too much was said.')
        said.add(key)
      } else if (frame.kind === 'audio') {
        if (!isPcmBase64(frame.data)) throw new Error('This is no sound.')
        // Kept so that `truncate` can tell whether the page means the answer that is playing now.
        call.item = frame.item
      }
      page.push('vl:voice-call-frame', { id, ...frame })
      return true
    }

    /** Whatever goes wrong there ends the call. */
    const guarded =
      <Values extends unknown[]>(run: (...values: Values) => void) =>
      (...values: Values) => {
        // Events of a closed call end here, and a call that no longer holds is closed before its
        // message is read.
        if (calls.get(window) !== call || !look()) return
        try {
          run(...values)
        } catch {
          call.close('error')
        }
      }

    try {
      const token = await needs.mint(stand, provider, model, signal)
      // Much can change while the token is fetched, so the call is looked at again before a
      // connection is opened with it.
      if (!call.isCurrent() || token.expiresAt <= clock.now()) throw new Error('It comes too late.')
      const url = needs.addresses.socket(provider, token.workspace) + adapter.path(model)
      const socket = await needs.open(url, `${adapter.scheme} ${token.token}`, {
        opened: guarded(() => send(call, adapter.setup(model))),
        heard: guarded((message) => {
          // The length is in characters for text and in bytes otherwise. It is checked before
          // parsing, so a huge message costs no more than its receipt.
          if (message === null || message.length > mostAtOnce) throw new Error('This is no message.')
          const value: unknown = JSON.parse(typeof message === 'string' ? message : new TextDecoder().decode(message))
          if (typeof value !== 'object' || value === null || Array.isArray(value)) throw new Error('No message either.')
          // One message can hold several frames. After an error frame the rest is left, as the
          // call is closed.
          for (const frame of receive(value as Record<string, unknown>)) if (!take(frame)) return
        }),
        failed: () => call.close('error'),
        // Code 1000 is a normal end, but before the provider was ready even that means the call
        // didn't come about.
        closed: (code) => call.close(code === 1000 && call.live ? 'ended' : 'error'),
      })
      // It may be over by now, and then nobody else would close it.
      if (signal.aborted) socket.close()
      else call.socket = socket
      return !signal.aborted
    } catch {
      call.close('error')
      return false
    }
  }

  function send(call: Call, message: object) {
    // Bytes pile up when the connection is slower than the speech. Throwing ends the call through
    // the `catch` of whoever sends, instead of letting it lag ever further behind.
    if (!call.socket?.isOpen || call.socket.waiting > mostAtOnce) throw new Error('The connection is stuck.')
    call.socket.send(JSON.stringify(message))
  }

  /** For the call of this window alone, and only while both sides can be heard. */
  function control(window: WindowContext, id: string, build: (call: Call) => object | undefined) {
    const call = calls.get(window)
    // A page may still send for a call that has just ended or isn't ready; that is no error and is
    // dropped.
    if (call?.id !== id || !call.live) return
    if (!call.isCurrent()) return call.close('ended')
    try {
      const message = build(call)
      // Nothing to send is fine: the provider has no such message, the sound wasn't valid, or the
      // item is no longer the current one.
      if (message) send(call, message)
    } catch {
      call.close('error')
    }
  }

  const handlers: Pick<Handlers<WindowContext>, Extract<keyof Handlers<WindowContext>, `vl:voice-call-${string}`>> = {
    'vl:voice-call-start': start,
    'vl:voice-call-send': (window, id, audio) =>
      control(window, id, ({ adapter }) => (isPcmBase64(audio) ? adapter.input(audio) : undefined)),
    'vl:voice-call-mute': (window, id) => control(window, id, ({ adapter }) => adapter.muted?.()),
    'vl:voice-call-truncate': (window, id, item, playedMs) =>
      control(window, id, (call) => (call.item === item ? call.adapter.truncate?.(item, playedMs) : undefined)),
    'vl:voice-call-end'(window, id) {
      const call = calls.get(window)
      // Doesn't ask for `live`, unlike `control`, so a call can also be ended while it is still
      // connecting.
      if (call?.id === id) call.close('ended')
    },
  }
  return { handlers }
}

const greeting = (name: string) =>
  `You are ${name}, the voice companion in Ridavuz. Greet the person briefly and ask what they would like to work on.`
