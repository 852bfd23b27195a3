/** A call from the page's side: its microphone, what comes back, and what was said. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { LiveVoiceProvider, VoiceCallFrame } from '#core/records/voice.ts'
import type { Off } from '#core/signal.ts'
import {
  borrowMicrophone,
  hearMicrophone,
  type HeardMicrophone,
  NoMicrophone,
  type WhyNoMicrophone,
  whyNoMicrophone,
} from '#renderer/shell/voice/microphone.ts'
import { createPlayback, type Playback, type Transcript } from './playback.ts'

export type CallState = 'connecting' | 'live' | 'speaking' | WhyNoMicrophone | 'error' | 'ended'

export const isRunning = (state: CallState): boolean =>
  state === 'connecting' || state === 'live' || state === 'speaking'

export interface VoiceCall {
  close(state?: 'ended'): void
  mute(isMuted: boolean): void
}

interface CallNeeds {
  api: Pick<HostApi, 'startVoice' | 'stopVoice' | 'voiceCall'>
  provider: LiveVoiceProvider
  model: string
  tell(state: CallState): void
  said(transcript: Transcript): void
}

const rates: Record<LiveVoiceProvider, number> = { openai: 24_000, google: 16_000, xai: 24_000, alibaba: 16_000 }
/** Some seconds of sound: that the computer is busy for a moment is no reason to hang up. */
const mostInFlight = 64

/**
 * Returns at once while begin is still working, so the caller can close during any of its waits.
 * What begin acquires goes through hold, which undoes it immediately if the call is over by then.
 */
export function startCall({ api, provider, model, tell, said }: CallNeeds): VoiceCall {
  const host = api.voiceCall
  const id = crypto.randomUUID()
  const offs: Off[] = []
  let isOver = false
  let isReady = false
  let isMuted = false
  let inFlight = 0
  let microphone: HeardMicrophone | null = null
  let playback: Playback | null = null

  function close(state?: CallState) {
    // The first close wins: later ones, such as a send that fails after hanging up, neither clean
    // up again nor tell another state.
    if (isOver) return
    isOver = true
    // The newest is undone first: listening to frames stops, then playback, then the microphone,
    // and last its loan is given back.
    for (const off of offs.splice(0).reverse()) off()
    void host?.end(id).catch(() => {})
    if (state) tell(state)
  }
  const fail = () => close('error')

  /** For what has to be undone when the call is over, be it that it is already. */
  function hold(off: Off) {
    if (isOver) off()
    else offs.push(off)
  }

  function send(samples: Int16Array<ArrayBuffer>) {
    if (isOver || !isReady || isMuted) return
    // With 64 sends unanswered the next chunk ends the call instead of adding to them. A failed
    // send isn't counted down, since it closes the call.
    if (inFlight >= mostInFlight) return fail()
    inFlight++
    // Takes the whole underlying buffer, so samples must fill it; a view on a part would send its
    // surroundings too.
    const bytes = new Uint8Array(samples.buffer)
    host!.send(id, btoa(String.fromCharCode(...bytes))).then(() => inFlight--, fail)
  }

  function take(frame: VoiceCallFrame) {
    if (frame.id !== id || isOver) return
    switch (frame.kind) {
      case 'ready':
        isReady = true
        // Muting is ignored before the first ready, so that one opens the microphone; a repeated
        // ready leaves it shut if the person has muted since.
        microphone?.open(!isMuted)
        return tell('live')
      case 'audio':
        return playback?.play(frame.data, frame.item)
      case 'transcript':
        return playback?.write(frame)
      case 'interrupted': {
        const cut = playback?.interrupt()
        // Some providers name no items: there is nothing to shorten then.
        if (cut?.item) host!.truncate(id, cut.item, cut.playedMs).catch(fail)
        return tell('live')
      }
      default:
        close(frame.kind)
    }
  }

  async function begin() {
    if (!host) throw new Error('This host has no calls.')
    hold(await borrowMicrophone(api))
    // The call may have been closed during the wait. hold has then already given the loan back,
    // and going on would start the microphone for nothing.
    if (isOver) return
    microphone = await hearMicrophone(rates[provider], send, fail)
    hold(microphone.stop)
    if (isOver) return
    microphone.open(false)
    const context = new AudioContext()
    playback = createPlayback({
      ...{ context, said },
      // Clean-up interrupts the playback after isOver is set, so a report from there can't replace
      // the final state.
      speaking: (isHeard) => isOver || tell(isHeard ? 'speaking' : 'live'),
    })
    hold(() => {
      playback?.interrupt()
      void context.close()
    })
    // Listening starts before the call does, so an early frame such as ready isn't missed.
    hold(
      host.onFrame((frame) => {
        try {
          take(frame)
        } catch {
          fail()
        }
      }),
    )
    if (!isOver && !(await host.start(id, provider, model))) fail()
  }
  begin().catch((error) => {
    // A reason from whyNoMicrophone comes first; a NoMicrophone without one counts as
    // 'permission', and what remains as 'error'.
    close(whyNoMicrophone(error) ?? (error instanceof NoMicrophone ? 'permission' : 'error'))
  })

  return {
    close,
    mute(muted) {
      // Repeats are ignored too, so one muting reaches the host once. Unmuting sends it no message
      // of its own; samples simply flow again.
      if (isOver || !isReady || muted === isMuted) return
      isMuted = muted
      microphone?.open(!muted)
      if (muted) host!.mute(id).catch(fail)
    },
  }
}
