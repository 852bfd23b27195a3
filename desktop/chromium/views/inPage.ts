/**
 * What runs in each document of a foreign page before its own code, in a world that the page can't see.
 *
 * - Lists of choices open in windows of their own, which a picture doesn't have: in this style they are drawn in the page.
 *   Calendars never are, so no button offers them; dates are typed. Colours are chosen in the application.
 * - A cursor that blinks would be a new picture twice a second.
 * - The page's browser has a clipboard that nobody else sees, so what is copied is told.
 * - Addresses for other programs, like those of mail, would start them without a question.
 * - Escape leaves a page that fills its window or holds the pointer, which a browser's own window sees to.
 * - Out of sight, a page is silent, and doesn't hear of that.
 */
/** All other addresses are for other programs. */
export const isForPages = /^(https?|about|blob|data|javascript):|^$/i

export const beforePage = (binding: string, refusal: string) => `(() => {
  const style = new CSSStyleSheet()
  style.replaceSync(\`
    select, ::picker(select) { appearance: base-select !important }
    ::-webkit-calendar-picker-indicator { display: none !important }
    :root { caret-animation: manual }
  \`)
  const dress = (root) => {
    if (!root.adoptedStyleSheets.includes(style)) root.adoptedStyleSheets = [...root.adoptedStyleSheets, style]
  }
  dress(document)
  for (const type of ['mousedown', 'keydown']) {
    addEventListener(type, (event) => event.composedPath().forEach((at) => at.adoptedStyleSheets && dress(at)), true)
  }
  const tell = (what, value) => globalThis[${JSON.stringify(binding)}]?.(JSON.stringify([what, value]))
  addEventListener('${refusal}', ({ detail }) => tell('refused', { permission: detail, url: location.href }))
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination
    if (${isForPages}.test(url)) return
    event.preventDefault()
    tell('outside', { url, main: window === top })
  })
  addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || !(document.fullscreenElement || document.pointerLockElement)) return
    event.stopImmediatePropagation()
    document.exitPointerLock()
    if (document.fullscreenElement) document.exitFullscreen()
  }, true)
  let colourField = null
  addEventListener('click', (event) => {
    const [field] = event.composedPath()
    if (!(field instanceof HTMLInputElement) || field.type !== 'color' || field.disabled) return
    event.preventDefault()
    // As in a browser's own window, it takes the person to open one.
    if (!navigator.userActivation.isActive) return
    colourField = field
    tell('colour', field.value)
  }, true)
  globalThis.takeColour = (value) => {
    colourField.value = value
    for (const type of ['input', 'change']) colourField.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }))
  }
  let told = 'default'
  addEventListener('mousemove', ({ target }) => {
    const cursor = target instanceof Element ? getComputedStyle(target).cursor : 'default'
    const next = cursor === 'auto' || cursor.includes('url(') ? 'default' : cursor
    if (next !== told) tell('cursor', (told = next))
  }, { capture: true, passive: true })
  const selected = (field) => {
    if (typeof field.selectionStart !== 'number') return String(field.getRootNode().getSelection())
    return field.type === 'password' ? '' : field.value.slice(field.selectionStart, field.selectionEnd)
  }
  for (const type of ['copy', 'cut']) {
    addEventListener(type, (event) => {
      const text = event.defaultPrevented ? event.clipboardData.getData('text/plain') : selected(event.composedPath()[0])
      if (event.isTrusted && text) tell('copied', text)
    })
  }
  const silenced = new Set()
  const untold = new WeakMap()
  const silence = (media, muted) => {
    if (media.muted === muted) return
    untold.set(media, (untold.get(media) ?? 0) + 1)
    media.muted = muted
  }
  const hush = (media) => {
    if (media.muted) return
    silenced.add(media)
    silence(media, true)
  }
  addEventListener('volumechange', (event) => {
    const count = untold.get(event.target) ?? 0
    if (count === 0) return
    untold.set(event.target, count - 1)
    event.stopImmediatePropagation()
  }, true)
  addEventListener('play', ({ target }) => document.hidden && hush(target), true)
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) return document.querySelectorAll('audio, video').forEach(hush)
    for (const media of silenced) silence(media, false)
    silenced.clear()
  })
  if (window !== window.top) return
  let title = ''
  const look = () => {
    if (document.title !== title) tell('title', (title = document.title))
  }
  addEventListener('DOMContentLoaded', () => {
    look()
    if (document.head) {
      new MutationObserver(look).observe(document.head, { childList: true, characterData: true, subtree: true })
    }
  })
})()`

/** The browser's own page about a failure has its name, in every language. */
export const failureName = `async () => {
  if (document.readyState !== 'complete') await new Promise((done) => addEventListener('load', done, { once: true }))
  return /ERR_[A-Z0-9_]+/.exec(document.querySelector('.error-code')?.textContent ?? '')?.[0] ?? ''
}`
