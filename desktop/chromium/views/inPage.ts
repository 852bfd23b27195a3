/**
 * What runs in each document of a foreign page before its own code, in a world that the page can't see. Lists of choices
 * open in windows of their own, which a picture doesn't have: in this style they are drawn in the page. And a cursor that
 * blinks would be a new picture twice a second. Out of sight, a page is silent, and doesn't hear of that.
 */
export const beforePage = (binding: string) => `(() => {
  const style = new CSSStyleSheet()
  style.replaceSync('select, ::picker(select) { appearance: base-select !important } :root { caret-animation: manual }')
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, style]
  const tell = (what, value) => globalThis[${JSON.stringify(binding)}]?.(JSON.stringify([what, value]))
  let told = 'default'
  addEventListener('mousemove', ({ target }) => {
    const cursor = target instanceof Element ? getComputedStyle(target).cursor : 'default'
    const next = cursor === 'auto' || cursor.includes('url(') ? 'default' : cursor
    if (next !== told) tell('cursor', (told = next))
  }, { capture: true, passive: true })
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
export const failureName = `() => /ERR_[A-Z0-9_]+/.exec(document.querySelector('.error-code')?.textContent ?? '')?.[0] ?? ''`
