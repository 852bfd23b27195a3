/** What a person does in the picture of a page, as the page's browser takes it. */
import type { Protocol } from 'devtools-protocol'
import type { HeldKeys, ViewInput } from '#core/bridge/viewApi.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Clipboard, Size } from '#desktop/shell.ts'
import { createDrag } from './drag.ts'

const buttons: readonly Protocol.Input.MouseButton[] = ['left', 'middle', 'right', 'back', 'forward']
const pointerTypes = { down: 'mousePressed', up: 'mouseReleased', move: 'mouseMoved' } as const
/** While the pointer moves, text is marked and things are dragged only with the button that it names. */
const heldButton = (held: number) => (held & 1 ? 'left' : held & 2 ? 'right' : held & 4 ? 'middle' : 'none')

const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: HeldKeys) =>
  Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey)

/** On a Mac the browser around a page knows what these keys mean, and here there is none. */
const macCommands: Readonly<Record<string, string>> = { a: 'selectAll', c: 'copy', x: 'cut', z: 'undo' }

export interface InputNeeds {
  session: Session
  size(): Size
  clipboard: Clipboard
  mac: boolean
  ask(source: string, values: unknown[], patience: number): Promise<unknown>
}

/** Lays a text into the clipboard of the page's browser, unheard by the page. */
const layIntoClipboard = `(text) => {
  const lay = (event) => {
    event.stopImmediatePropagation()
    event.preventDefault()
    event.clipboardData.setData('text/plain', text)
  }
  addEventListener('copy', lay, true)
  const isLaid = document.execCommand('copy')
  removeEventListener('copy', lay, true)
  return isLaid
}`
const layPatience = 2_000

export function createInput({ session, size, clipboard, mac, ask }: InputNeeds) {
  const drag = createDrag(session, size)
  const point = (event: Protocol.Input.DispatchMouseEventRequest) =>
    drag.take(event) ?? session.send('Input.dispatchMouseEvent', event).catch(() => {})

  /** Moves and turns of the wheel come faster than a busy page takes them: it gets the last of them. */
  let moving = false
  let next: Protocol.Input.DispatchMouseEventRequest | null = null

  function move(event: Protocol.Input.DispatchMouseEventRequest) {
    if (moving) {
      const sum = next?.type === 'mouseWheel' && event.type === 'mouseWheel' ? next : null
      next = sum
        ? { ...event, deltaX: sum.deltaX! + event.deltaX!, deltaY: sum.deltaY! + event.deltaY! }
        : event.type === 'mouseMoved' && next?.type === 'mouseWheel'
          ? next
          : event
      return
    }
    moving = true
    const done = () => {
      moving = false
      const waiting = next
      next = null
      if (waiting) move(waiting)
    }
    void point(event).then(done)
  }

  /** The page's browser has a clipboard of its own, which nobody else sees. Many pages take what is pasted themselves. */
  async function paste(key: Protocol.Input.DispatchKeyEventRequest) {
    const text = await clipboard.readText().catch(() => '')
    if (!text) return
    const isLaid = await ask(layIntoClipboard, [text], layPatience).catch(() => false)
    if (isLaid) session.tell('Input.dispatchKeyEvent', { ...key, commands: ['paste'] })
    else session.tell('Input.insertText', { text })
  }

  function key(input: Extract<ViewInput, { kind: 'key' }>) {
    if (input.key === 'Escape' && input.type === 'down' && drag.cancel()) return
    const command = mac ? input.metaKey : input.ctrlKey
    const writes = !input.ctrlKey && !input.metaKey
    const text = input.key === 'Enter' ? '\r' : writes && [...input.key].length === 1 ? input.key : undefined
    const letter = input.key.toLowerCase()
    const edits = input.type === 'down' && command && !input.altKey && !input.shiftKey
    const means = mac && edits ? macCommands[letter] : undefined
    const event: Protocol.Input.DispatchKeyEventRequest = {
      type: input.type === 'up' ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown',
      modifiers: modifiersOf(input),
      key: input.key,
      code: input.code,
      windowsVirtualKeyCode: input.keyCode,
      location: input.location,
      isKeypad: input.location === 3,
      autoRepeat: input.repeat,
      ...(input.type === 'down' && text ? { text } : {}),
      ...(means ? { commands: [means] } : {}),
    }
    if (edits && letter === 'v') void paste(event)
    else session.tell('Input.dispatchKeyEvent', event)
  }

  /** Where in the page a part of its picture lies. */
  const place = ({ x, y }: { x: number; y: number }) => ({ x: x * size().width, y: y * size().height })

  return {
    place,
    send(input: ViewInput) {
      if (input.kind === 'pointer') {
        const event = {
          type: pointerTypes[input.type],
          ...place(input),
          modifiers: modifiersOf(input),
          button: input.type === 'move' ? heldButton(input.buttons) : (buttons[input.button] ?? 'none'),
          buttons: input.buttons,
          clickCount: input.type === 'move' ? 0 : Math.max(1, input.clicks),
        }
        if (input.type === 'move') move(event)
        else {
          // It happens where the pointer has come to.
          if (next) void point(next)
          next = null
          void point(event)
        }
      } else if (input.kind === 'wheel') {
        const { deltaX, deltaY } = input
        move({ type: 'mouseWheel', ...place(input), modifiers: modifiersOf(input), deltaX, deltaY })
      } else if (input.kind === 'key') key(input)
      else if (input.kind === 'text') session.tell('Input.insertText', { text: input.text })
      else if (input.kind === 'composing') {
        const end = input.text.length
        session.tell('Input.imeSetComposition', { text: input.text, selectionStart: end, selectionEnd: end })
      }
    },
  }
}
