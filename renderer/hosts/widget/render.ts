/** These could load other documents, or say what this one may do. */
const embedding = 'base, iframe, frame, frameset, object, embed, applet, link, meta[http-equiv]'

const runs = new Set(['', 'text/javascript', 'application/javascript', 'module'])

const ownStyle = 'data-widget-style'

/** Puts a document into the page: its styles apply, and the scripts that are written in it run in their order. */
export function renderWidget(root: HTMLElement, html: string): void {
  const made = new DOMParser().parseFromString(html, 'text/html')
  for (const element of made.querySelectorAll(embedding)) element.remove()

  for (const style of document.head.querySelectorAll(`[${ownStyle}]`)) style.remove()
  for (const { textContent } of made.head.querySelectorAll('style')) {
    const style = document.createElement('style')
    style.setAttribute(ownStyle, 'true')
    style.textContent = textContent
    document.head.append(style)
  }

  const scripts = [...made.querySelectorAll('script')]
  for (const script of scripts) script.remove()
  root.replaceChildren(...[...made.body.childNodes].map((node) => document.importNode(node, true)))
  for (const { src, type, textContent } of scripts) {
    if (src || !runs.has(type.trim().toLowerCase()) || !textContent.trim()) continue
    // One that came with the document would never run.
    const script = document.createElement('script')
    if (type) script.type = type
    script.textContent = textContent
    root.append(script)
  }
}
