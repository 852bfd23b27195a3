/**
 * The page in a frame that runs what the agent has made. It has no origin and no network, and hears only the window around
 * it, from where the document and the theme come.
 */
import { showDocument } from '#renderer/hosts/document.ts'
import { tellOfForms } from '#renderer/hosts/forms.ts'
import { stayHere } from '#renderer/hosts/links.ts'
import { lendStorage } from '#renderer/hosts/storage.ts'
import { applyWidgetTheme } from './theme.ts'

const baseStyleId = 'ridavuz-widget-base-style'

const baseStyle = `
  html { scrollbar-color: var(--border) transparent; scrollbar-width: thin }
  html, body { margin: 0; padding: 0; background: var(--background); color: var(--foreground); font-family: system-ui, sans-serif }`

export function startWidgetHost(): void {
  /** Only for a document that takes up our colours. Any other looks as its author has seen it. */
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
    if (data.vars) addBaseStyle()
    applyWidgetTheme(data)
    showDocument(data.html, 'widget')
  })
  document.addEventListener('click', stayHere, true)
  tellOfForms()
  lendStorage()
  parent.postMessage({ type: 'ridavuz:widget-ready' }, '*')
}
