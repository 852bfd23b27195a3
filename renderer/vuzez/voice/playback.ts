/** What the provider says, without gaps. Its words count as said only once they were heard to their end. */
import type { VoiceCallFrame } from '#core/records/voice.ts'

/**
 * The one kind of frame that playback handles, so that `segment`, `role` and the like are typed
 * without a check.
 */
export type Transcript = Extract<VoiceCallFrame, { kind: 'transcript' }>

const RATE = 24_000
/**
 * Compared with the end of the queue before a chunk is added, so the chunk that passes the limit
 * is still taken and the next one throws.
 */
const mostAheadSeconds = 60

interface PlaybackNeeds {
  context: BaseAudioContext
  /** Whether anything can be heard. */
  speaking(isHeard: boolean): void
  said(transcript: Transcript): void
}

export type Playback = ReturnType<typeof createPlayback>

export function createPlayback({ context, speaking, said }: PlaybackNeeds) {
  const sources = new Set<AudioBufferSourceNode>()
  /** When the last sound of an item ends. */
  const ends = new Map<string, number>()
  // Transcripts whose sound hasn't ended yet, by segment. The segment is matched with the `item`
  // given to `play`.
  const waiting = new Map<string, Transcript>()
  // Items that are settled, heard or cut off. A transcript that comes for one of them later is
  // dropped in `write`.
  const finished = new Set<string>()
  // The context time at which the last queued sound ends. 0 makes the next chunk start now.
  let playhead = 0
  let current: { item: string; from: number } | null = null

  // Sound and words may finish in either order, so both `write` and `onended` call this. Whichever
  // comes last finds the transcript, the end and a clock that has reached it.
  function release(item: string) {
    const transcript = waiting.get(item)
    const end = ends.get(item)
    if (!transcript || end === undefined || context.currentTime < end) return
    waiting.delete(item)
    ends.delete(item)
    finished.add(item)
    said(transcript)
  }

  function flush() {
    // What was heard to its end is still reported. Only then is the rest marked as finished, since
    // clearing first would lose those words.
    for (const item of [...ends.keys()]) release(item)
    for (const item of [...ends.keys(), ...waiting.keys()]) finished.add(item)
    ends.clear()
    waiting.clear()
    for (const source of sources) {
      // Stopping a source also fires its ended event, which would run the handler on state that
      // has just been cleared.
      source.onended = null
      source.stop()
    }
    sources.clear()
    playhead = 0
    current = null
  }

  return {
    /** Throws at what is no sound. */
    play(data: string, item = '') {
      const samples = samplesIn(data)
      const now = context.currentTime
      if (playhead > now + mostAheadSeconds) throw new Error('Far too much was said at once.')
      const buffer = context.createBuffer(1, samples.length, RATE)
      buffer.copyToChannel(samples, 0)
      const source = context.createBufferSource()
      source.buffer = buffer
      source.connect(context.destination)
      // Chunks go end to end. With now at 10 and the playhead at 10.5, a chunk of 6000 samples
      // lasts 0.25 s, starts at 10.5 and moves the playhead to 10.75. After a pause the playhead
      // lies behind, so now is taken.
      const at = Math.max(now, playhead)
      if (current?.item !== item) current = { item, from: at }
      playhead = at + buffer.duration
      ends.set(item, playhead)
      if (sources.size === 0) speaking(true)
      sources.add(source)
      source.onended = () => {
        sources.delete(source)
        release(item)
        if (sources.size === 0) speaking(false)
      }
      source.start(at)
    },
    write(transcript: Transcript) {
      if (transcript.role === 'user') return said(transcript)
      if (finished.has(transcript.segment)) return
      waiting.set(transcript.segment, transcript)
      release(transcript.segment)
    },
    /** Silence at once. Answers what was cut short, and how much of it was heard. */
    interrupt(): { item: string; playedMs: number } | null {
      const now = context.currentTime
      // An item that began at 10 and is cut at 11.25 gives 1250. One that is queued but hasn't
      // begun would give a negative number, hence the 0.
      const cut =
        current && playhead > now
          ? { item: current.item, playedMs: Math.max(0, Math.floor((now - current.from) * 1000)) }
          : null
      flush()
      return cut
    },
  }
}

function samplesIn(data: string): Float32Array<ArrayBuffer> {
  const bytes = Uint8Array.from(atob(data), (sign) => sign.charCodeAt(0))
  // A sample takes two bytes, so an odd count can't be split into samples.
  if (bytes.length === 0 || bytes.length % 2 === 1) throw new Error('This is no sound.')
  // Brings 16-bit samples into the range from -1 up to just below 1: -32768 becomes -1 and 16384
  // becomes 0.5.
  return Float32Array.from(new Int16Array(bytes.buffer), (sample) => sample / 32_768)
}
