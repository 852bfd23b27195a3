/** Runs in the application's window: the emulator and the editor over everything else, with nothing of ours around them. */
import { EditorView, lineNumbers } from '@codemirror/view'
import { Terminal } from '@xterm/xterm'

function cover(name: string) {
  const place = document.createElement('div')
  place.dataset['alone'] = name
  place.style.cssText = 'position: fixed; inset: 40px; z-index: 9999; background: white; color: black'
  document.body.append(place)
  return place
}

/** It shows what is typed. Answers the way to end it. */
function openTerminal() {
  const place = cover('terminal')
  const terminal = new Terminal({ fontFamily: 'monospace' })
  terminal.open(place)
  terminal.onData((data) => terminal.write(data))
  terminal.focus()
  return () => {
    terminal.dispose()
    place.remove()
  }
}

/** Answers how many milliseconds it takes until the text that `read` brings is drawn. */
async function openText(read: () => Promise<string>) {
  const place = cover('editor')
  const began = performance.now()
  const doc = await read()
  const scrolls = EditorView.theme({ '&': { height: '100%' }, '.cm-scroller': { overflow: 'auto' } })
  const view = new EditorView({ doc, parent: place, extensions: [lineNumbers(), scrolls] })
  await new Promise<void>((drawn) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => drawn()
    requestAnimationFrame(() => port2.postMessage(null))
  })
  const took = performance.now() - began
  view.destroy()
  place.remove()
  return took
}

const alone = { openTerminal, openText }
export type Alone = typeof alone

Object.assign(globalThis, { alone })
