/** What a person does in the picture of a page, on its way there. It all happens in a field that lies over the picture. */
import type { HeldKeys, ViewInput } from '#core/bridge/viewApi.ts'
import type { Off } from '#core/signal.ts'

export interface HandsNeeds {
  send(input: ViewInput): void
  /** A key that the window keeps for itself. */
  isForWindow(event: KeyboardEvent): boolean
  /** They have typed, or clicked. What follows a click or Enter is what they wanted. */
  onTouch(how: 'writing' | 'going'): void
}

type KeyInput = Extract<ViewInput, { kind: 'key' }>

const heldKeys = ({ ctrlKey, shiftKey, altKey, metaKey }: HeldKeys): HeldKeys => ({
  ctrlKey,
  shiftKey,
  altKey,
  metaKey,
})

const lineHeight = 16

export function followHands(field: HTMLTextAreaElement, { send, isForWindow, onTouch }: HandsNeeds): Off {
  const listening = new AbortController()
  const on = <Type extends keyof HTMLElementEventMap>(
    type: Type,
    listener: (event: HTMLElementEventMap[Type]) => void,
  ) => field.addEventListener(type, listener, { signal: listening.signal, passive: false })

  // Pointer ------------------------------------------------------------------------------------------------------------

  function pointOf({ clientX, clientY }: MouseEvent) {
    const { left, top, width, height } = field.getBoundingClientRect()
    const part = (at: number, size: number) => (size > 0 ? Math.max(0, Math.min(at / size, 1)) : 0)
    return { x: part(clientX - left, width), y: part(clientY - top, height) }
  }
  const pointer = (type: 'down' | 'up' | 'move') => (event: MouseEvent) => {
    const { button, buttons, detail: clicks } = event
    send({ kind: 'pointer', type, button, buttons, clicks, ...pointOf(event), ...heldKeys(event) })
  }
  // What is dragged out of the page is still the page's.
  on('pointerdown', ({ pointerId }) => field.setPointerCapture(pointerId))
  on('mousedown', (event) => {
    event.preventDefault()
    field.dataset.inUse = ''
    field.focus({ preventScroll: true })
    onTouch('going')
    pointer('down')(event)
  })
  on('mouseup', pointer('up'))
  on('mousemove', pointer('move'))
  on('contextmenu', (event) => event.preventDefault())
  on('wheel', (event) => {
    event.preventDefault()
    const unit = event.deltaMode === 1 ? lineHeight : event.deltaMode === 2 ? field.clientHeight : 1
    const [deltaX, deltaY] = [event.deltaX * unit, event.deltaY * unit]
    send({ kind: 'wheel', deltaX, deltaY, ...pointOf(event), ...heldKeys(event) })
  })

  // Keys ---------------------------------------------------------------------------------------------------------------

  /** Keys that are down there. A window that loses the focus never hears how they come up. */
  const down = new Map<string, KeyInput>()

  on('keydown', (event) => {
    // The input method has it, and says later what it means.
    if (event.isComposing || event.keyCode === 229 || event.key === 'Dead') return
    if (isForWindow(event)) return
    event.preventDefault()
    field.dataset.inUse = ''
    onTouch(event.key === 'Enter' ? 'going' : 'writing')
    const { key, code, keyCode, location, repeat } = event
    // On some systems this key counts as Ctrl with Alt, with which nothing is written.
    if (event.getModifierState('AltGraph') && [...key].length === 1) return send({ kind: 'text', text: key })
    const input: KeyInput = { kind: 'key', type: 'down', key, code, keyCode, location, repeat, ...heldKeys(event) }
    down.set(code, input)
    send(input)
  })
  on('keyup', (event) => {
    const input = down.get(event.code)
    if (!input) return
    event.preventDefault()
    down.delete(event.code)
    send({ ...input, type: 'up', repeat: false, ...heldKeys(event) })
  })
  function write(text: string) {
    field.value = ''
    onTouch('writing')
    send({ kind: 'text', text })
  }
  on('compositionupdate', ({ data }) => {
    onTouch('writing')
    send({ kind: 'composing', text: data })
  })
  on('compositionend', ({ data }) => write(data))
  on('input', (event) => {
    // Written without a key: by a dead key, or from the system's table of signs.
    if (!(event as InputEvent).isComposing && field.value) write(field.value)
  })

  const begin = () => send({ kind: 'focus', focused: true })
  on('focus', begin)
  on('blur', () => {
    delete field.dataset.inUse
    for (const input of down.values()) send({ ...input, type: 'up', repeat: false })
    down.clear()
    send({ kind: 'focus', focused: false })
  })
  if (document.activeElement === field) begin()
  return () => listening.abort()
}
