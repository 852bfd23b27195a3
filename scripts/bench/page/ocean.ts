/** A window's water, with as much text above it as a conversation has. */
import '#core/look/index.css'
import { createWater } from '#renderer/vuzez/ocean/water.ts'

const shell = document.body.appendChild(document.createElement('div'))
shell.dataset['shell'] = ''
shell.className = 'water'
shell.style.cssText = 'position: fixed; inset: 0; overflow: hidden'
for (let line = 0; line < 60; line++) {
  shell.appendChild(document.createElement('p')).textContent = 'After a reconnect it asks the server first. '.repeat(4)
}

let asked = 0
for (const name of ['setTimeout', 'requestAnimationFrame'] as const) {
  const own = globalThis[name].bind(globalThis) as (...given: unknown[]) => number
  Object.assign(globalThis, {
    [name]: (...given: unknown[]) => {
      asked++
      return own(...given)
    },
  })
}

const water = createWater()
let timer: ReturnType<typeof setInterval> | undefined

Object.assign(globalThis, {
  measure(scene: 'resting' | 'telling') {
    clearInterval(timer)
    if (scene === 'resting') water.tell('reading', true)
    asked = 0
    if (scene === 'resting') return
    // Turns end and begin every few seconds.
    let isWorking = false
    timer = setInterval(() => {
      isWorking = !isWorking
      water.tell(isWorking ? 'working' : 'reading', false)
    }, 3_000)
  },
  /** Timers and frames since then. */
  asked: () => asked,
})
