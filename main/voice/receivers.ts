/** What providers say in a call, in one form. Each call has a receiver of its own. */
import type { VoiceCallFrame } from '#core/records/voice.ts'
import { z } from '#core/schema.ts'

/**
 * Distributes over the union, so each kind of frame keeps its own fields. A plain Omit would leave
 * only those that all kinds share.
 */
type WithoutId<Frame> = Frame extends unknown ? Omit<Frame, 'id'> : never
export type Frame = WithoutId<VoiceCallFrame>
export type Receiver = (message: Record<string, unknown>) => Frame[]

const mostInterrupted = 10_000
const mostPending = 64
const longestText = 32_768

const nameOf = (value: unknown) => (typeof value === 'string' && value.length > 0 && value.length <= 256 ? value : null)

function transcript(role: 'user' | 'assistant', segment: unknown, text: unknown): Frame[] {
  const name = nameOf(segment)
  // The length is measured before trimming, and text of nothing but white space gives no frame.
  const isWhole = typeof text === 'string' && text.length <= longestText && text.trim() !== ''
  return name && isWhole ? [{ kind: 'transcript', role, segment: name, text: text.trim() }] : []
}

const Part = z.object({ type: z.string().optional(), transcript: z.string().optional() })
const Output = z.object({
  id: z.string().optional(),
  role: z.string().optional(),
  status: z.string().optional(),
  content: z.array(Part).optional(),
})
const Done = z.object({
  response: z.object({ id: z.string().optional(), status: z.string(), output: z.array(Output).optional() }),
})

/** For those who number their responses and items. */
export function createRealtimeReceiver(): Receiver {
  // What is sounding now. An interruption cuts whatever these two name.
  let response: string | null = null
  let lastItem: string | null = null
  const cutResponses = new Set<string>()
  const cutItems = new Set<string>()
  /** Written down already, and said only once the whole response has come. */
  const pending = new Map<string, { response: string; text: string }>()

  // Marks the current response and item as cut, so that their later sound and text are dropped.
  // The two sets only grow while the receiver lasts; once they hold more than 10,000 names
  // together, an error takes the place of the interruption.
  function interrupt(): Frame[] {
    if (response) cutResponses.add(response)
    if (lastItem) {
      cutItems.add(lastItem)
      pending.delete(lastItem)
    }
    return [{ kind: cutResponses.size + cutItems.size > mostInterrupted ? 'error' : 'interrupted' }]
  }

  // Joins two sources of what the assistant said: texts that came earlier and wait in pending, and
  // the output listed in this message. Nothing is said for a response that was cut or didn't
  // complete.
  function finish(message: unknown): Frame[] {
    const read = Done.safeParse(message)
    if (!read.success) return []
    const { id = response, status, output = [] } = read.data.response
    const isWhole = status === 'completed' && !(id && cutResponses.has(id))
    const said = new Map<string, string>()
    // Waiting texts of this response are removed even if they won't be said, or they would go on
    // taking up the 64 places.
    for (const [item, one] of [...pending]) {
      if (one.response !== id) continue
      pending.delete(item)
      if (isWhole && !cutItems.has(item)) said.set(item, one.text)
    }
    for (const { id: item, role, status = 'completed', content = [] } of isWhole ? output : []) {
      if (!item || cutItems.has(item) || role !== 'assistant' || status !== 'completed') continue
      const parts = content.filter(({ type }) => type === 'audio' || type === 'output_audio')
      const text = parts.map(({ transcript = '' }) => transcript).join('')
      // Replaces a waiting text of the same item, so that an item is said once.
      if (text) said.set(item, text)
    }
    // Another response may have begun meanwhile, and that one must stay current.
    if (id === response) response = null
    return [...said].flatMap(([item, text]) => transcript('assistant', item, text))
  }

  return (message) => {
    const item = typeof message.item_id === 'string' ? message.item_id : null
    const of = typeof message.response_id === 'string' ? message.response_id : response
    switch (message.type) {
      case 'session.updated':
        return [{ kind: 'ready' }]
      case 'error':
        return [{ kind: 'error' }]
      case 'response.created': {
        const id = nameOf((message.response as { id?: unknown } | undefined)?.id)
        // The last item belongs to the response before. Kept, it would be cut by an interruption
        // that comes before the new response has made a sound.
        if (id) [response, lastItem] = [id, null]
        return []
      }
      case 'input_audio_buffer.speech_started':
        return interrupt()
      case 'conversation.item.input_audio_transcription.completed':
        return transcript('user', item, message.transcript)
      case 'response.audio.delta':
      case 'response.output_audio.delta': {
        const { delta } = message
        // Sound still on its way when the person cut in ends here, before it could make the cut
        // item current again.
        if ((item && cutItems.has(item)) || (of && cutResponses.has(of)) || typeof delta !== 'string' || !delta)
          return []
        lastItem = item
        response = of
        return [{ kind: 'audio', data: delta, ...(item !== null && { item }) }]
      }
      case 'response.audio_transcript.done':
      case 'response.output_audio_transcript.done': {
        const text = message.transcript
        // With 64 texts waiting, a further one is dropped here, though the output of response.done
        // can still bring it.
        const fits = typeof text === 'string' && text.length <= longestText && pending.size < mostPending
        if (of && item && !cutItems.has(item) && fits) pending.set(item, { response: of, text })
        return []
      }
      case 'response.done':
        return finish(message)
      default:
        return []
    }
  }
}

const Inline = z.object({ inlineData: z.object({ mimeType: z.string(), data: z.string() }).optional() })
const Content = z.object({
  interrupted: z.boolean().optional(),
  turnComplete: z.boolean().optional(),
  inputTranscription: z.object({ text: z.string().optional() }).optional(),
  outputTranscription: z.object({ text: z.string().optional() }).optional(),
  modelTurn: z.object({ parts: z.array(Inline).max(128).optional() }).optional(),
})

/** For those who only tell where a turn ends. */
export function createTurnReceiver(): Receiver {
  // Counts finished turns, since these messages bring no item names: sound and both transcripts of
  // the first turn go under gemini-0, those of the next under gemini-1.
  let turn = 0
  let isCut = false
  let [heard, said] = ['', '']

  return (message) => {
    if (message.error) return [{ kind: 'error' }]
    if (message.setupComplete) return [{ kind: 'ready' }]
    const read = Content.safeParse(message.serverContent)
    if (!read.success) return []
    const { interrupted, turnComplete, inputTranscription, outputTranscription, modelTurn } = read.data
    const item = `gemini-${turn}`
    const frames: Frame[] = []
    if (interrupted) {
      isCut = true
      frames.push({ kind: 'interrupted' })
    }
    // The person's words are gathered even in a cut turn. Only the assistant's side is dropped
    // until the turn is complete.
    heard += inputTranscription?.text ?? ''
    if (!isCut) {
      said += outputTranscription?.text ?? ''
      for (const { inlineData } of modelTurn?.parts ?? []) {
        // Passes audio/pcm with no rate or with rate=24000; audio/pcm;rate=16000, for one, is
        // skipped.
        if (!inlineData || !/^audio\/pcm(;\s*rate=24000)?$/i.test(inlineData.mimeType)) continue
        frames.push({ kind: 'audio', data: inlineData.data, item })
      }
    }
    // Without this, transcript() would silently leave out text that is too long. Frames already
    // made from this message are given up for the error.
    if (Math.max(heard.length, said.length) > longestText) return [{ kind: 'error' }]
    if (turnComplete) {
      // isCut is read before it is reset, so an interruption that arrives together with the end of
      // its turn still holds back the assistant's text.
      frames.push(...transcript('user', item, heard), ...(isCut ? [] : transcript('assistant', item, said)))
      turn++
      isCut = false
      ;[heard, said] = ['', '']
    }
    return frames
  }
}
