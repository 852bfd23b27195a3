/** What programs hand each other: the clipboard, and what is selected. */
import { decodeUtf8, encodeUtf8, joined } from '#core/web.ts'
import type { Off } from '#core/signal.ts'
import type { Display } from './display.ts'
import { bytes, halves, type Packet, words } from './packets.ts'
import { events, hearing, listen, readProperty, sendEvent, writeProperty } from './windows.ts'

export type Selection = 'CLIPBOARD' | 'PRIMARY'

const opcodes = { createWindow: 1, destroyWindow: 4, setOwner: 22, convert: 24 }
const selectionEvents = { lost: 29, asked: 30, answered: 31 }
/**
 * The name of the place on our own hidden window where the other program puts its text.
 */
const property = 'RIDAVUZ_SELECTION'

/** A window that is never shown, for what only windows can do. */
async function hiddenWindow(display: Display) {
  const window = display.newId()
  const onlyInput = 2
  await display.carryOut(
    opcodes.createWindow,
    0,
    words(window, display.root),
    halves(0, 0, 1, 1, 0, onlyInput),
    words(0, 0),
  )
  return { window, end: () => display.tell(opcodes.destroyWindow, 0, words(window)) }
}

/** Null when nothing is there, or no text. Ends with the display when the other program never answers. */
export async function readText(display: Display, selection: Selection): Promise<string | null> {
  const { window, end } = await hiddenWindow(display)
  // The window comes first in the list, so that it goes away even when a step before the listeners
  // fails.
  const stops: Off[] = [end]
  try {
    // Has to come before the request below, or changes to the property could go unheard.
    await listen(display, window, hearing.properties)
    const names = [selection, 'UTF8_STRING', property, 'INCR']
    const [from, text, place, inParts] = (await Promise.all(names.map(display.atom))) as [
      number,
      number,
      number,
      number,
    ]
    const heard: Packet[] = []
    let next = () => {}
    stops.push(
      display.onEvent((kind, event) => {
        const isAnswer = kind === selectionEvents.answered && event.word(8) === window
        // 0 stands for a new value. A deletion carries 1 and must not pass for a part.
        const isPart = kind === events.property && event.word(4) === window && event.byte(16) === 0
        if (isAnswer || isPart) heard.push(event)
        next()
      }),
      display.onEnd(() => next()),
    )
    // Looks through what has been heard before it waits, so an event that came in the meantime
    // isn't lost. The end of the display wakes it too, and then it throws.
    const until = async (kind: number) => {
      for (;;) {
        const at = heard.findIndex((event) => (event.byte(0) & 0x7f) === kind)
        if (at >= 0) return heard.splice(at, 1)[0]!
        if (display.ended) throw new Error('The display is gone.')
        await new Promise<void>((done) => {
          next = done
        })
      }
    }
    display.tell(opcodes.convert, 0, words(window, from, text, place, 0))
    const answer = await until(selectionEvents.answered)
    // 0 instead of a property: nobody owns the selection, or its owner can't give it as this text.
    if (!answer.word(20)) return null
    // The owner sends the first part only after the announcement has been deleted, so what was
    // heard until now is no part. Left in, it would be taken for one.
    heard.length = 0
    const whole = await readProperty(display, window, property, true)
    if (whole?.type !== inParts) return whole && decodeUtf8(whole.value)
    // A long one comes in parts; an empty one ends it.
    const parts: Uint8Array[] = []
    for (;;) {
      await until(events.property)
      const part = await readProperty(display, window, property, true)
      if (!part?.value.length) return decodeUtf8(joined(parts))
      parts.push(part.value.slice())
    }
  } finally {
    for (const stop of stops) stop()
  }
}

/** Gives a text to whoever asks, until the answer is called or another program has something. */
export async function offerText(display: Display, selection: Selection, text: string): Promise<Off> {
  const { window, end } = await hiddenWindow(display)
  const names = [selection, 'UTF8_STRING', 'TARGETS']
  const [name, plain, targets] = (await Promise.all(names.map(display.atom))) as [number, number, number]
  const stop = () => {
    off()
    // With its window gone, the server no longer counts us as the owner.
    end()
  }
  // Listens before the selection is ours, so that the first request can't be missed.
  const off = display.onEvent((kind, event) => {
    if (kind === selectionEvents.lost && event.word(8) === window) stop()
    if (kind === selectionEvents.asked && event.word(8) === window) void answer(event)
  })

  async function answer(event: Packet) {
    const [time, asker, from, target, place] = [4, 12, 16, 20, 24].map((at) => event.word(at)) as [
      number,
      number,
      number,
      number,
      number,
    ]
    // Older programs name no property; the target then serves as its name.
    const into = place || target
    const can = target === plain || target === targets
    if (target === plain) await writeProperty(display, asker, into, 'UTF8_STRING', encodeUtf8(text))
    if (target === targets) await writeProperty(display, asker, into, 'ATOM', words(targets, plain))
    // Told only after the text is written, since the asker reads it on this word. For a target we
    // can't give, such as a picture, the property is 0, which `readText` takes as null.
    const told = words(time, asker, from, target, can ? into : 0)
    sendEvent(display, asker, 0, [bytes(selectionEvents.answered, 0), halves(0), told, words(0, 0)])
  }

  await display.carryOut(opcodes.setOwner, 0, words(window, name, 0))
  return stop
}
