/**
 * The page in a frame that runs what the agent has made. It has no origin and no network, and hears only the window around
 * it, from where the document and the theme come.
 */
import { stayHere } from '#renderer/hosts/links.ts'
import { applyWidgetTheme } from './theme.ts'
import { renderWidget } from './render.ts'

const baseStyleId = 'ridavuz-widget-base-style'

const baseStyle = `
  html { scrollbar-color: var(--border) transparent; scrollbar-width: thin }
  html, body { margin: 0; padding: 0; background: var(--background); color: var(--foreground); font-family: system-ui, sans-serif }
  #widget-root { display: flow-root; box-sizing: border-box; width: 100% }`

export function startWidgetHost(): void {
  const root = document.getElementById('widget-root') ?? document.body

  function addBaseStyle() {
    if (document.getElementById(baseStyleId)) return
    const style = document.createElement('style')
    style.id = baseStyleId
    style.textContent = baseStyle
    document.head.prepend(style)
  }

  addEventListener('message', ({ source, data }: MessageEvent) => {
    if (source !== parent || typeof data !== 'object' || data === null) return
    if (data.type === 'ridavuz:theme') {
      applyWidgetTheme(data)
      dispatchEvent(new Event('themechange'))
    }
    if (data.type !== 'ridavuz:widget-render' || typeof data.html !== 'string') return
    addBaseStyle()
    applyWidgetTheme(data)
    renderWidget(root, data.html)
  })
  document.addEventListener('click', stayHere, true)
  document.addEventListener('submit', stop, true)
  addBaseStyle()
  parent.postMessage({ type: 'ridavuz:widget-ready' }, '*')
}

function stop(event: Event) {
  event.preventDefault()
  event.stopPropagation()
}
