/** How a page of ours becomes what others have made: its styles apply and its own scripts run, and nothing else is loaded. */

/** These could load other documents, or say what this one may do. */
const embedding = 'base, iframe, frame, frameset, object, embed, applet, link, meta[http-equiv], script[src]'

/** `owner` marks what comes into the head, and goes with the next document. */
export function showDocument(html: string, owner: 'widget' | 'mcp-app'): void {
  const made = new DOMParser().parseFromString(html, 'text/html')
  for (const element of made.querySelectorAll(embedding)) element.remove()

  const [style, data] = [`data-${owner}-style`, `data-${owner}-data`]
  for (const old of document.head.querySelectorAll(`[${style}], [${data}]`)) old.remove()
  for (const element of made.head.querySelectorAll('style, script')) {
    element.setAttribute(element.localName === 'style' ? style : data, 'true')
    document.head.append(document.importNode(element, true))
  }
  copyAttributes(made.documentElement, document.documentElement)
  copyAttributes(made.body, document.body)
  document.body.replaceChildren(...[...made.body.childNodes].map((node) => document.importNode(node, true)))

  document.write = document.writeln = writeHere
  for (const script of document.querySelectorAll<HTMLScriptElement>(`script[${data}], body script`)) run(script)
  // This page has loaded long ago, but who waits for that has only come: it is told once more, after all of them.
  const last = Object.assign(document.createElement('script'), { type: 'module', textContent: loaded })
  document.body.append(last)
  last.remove()
}

/** Beside those that this page has, such as its colours. */
function copyAttributes(from: Element, to: Element) {
  for (const { name, value } of from.attributes) {
    to.setAttribute(name, name === 'style' ? `${to.getAttribute(name) ?? ''};${value}` : value)
  }
}

/** Where it stands. One that came with its document would never run; what isn't a script but data never does. */
function run(script: HTMLScriptElement) {
  const again = document.createElement('script')
  copyAttributes(script, again)
  // Some name their letters too.
  again.type = script.type.split(';', 1)[0]!.trim()
  again.textContent = script.textContent
  script.replaceWith(again)
}

/** As while a page loads. Later it takes the place of the whole page, as it always does. */
function writeHere(...texts: string[]) {
  if (document.currentScript) document.currentScript.insertAdjacentHTML('beforebegin', texts.join(''))
  else Document.prototype.write.apply(document, texts)
}

const loaded = `
  document.dispatchEvent(new Event('DOMContentLoaded', { bubbles: true }))
  dispatchEvent(new Event('load'))`
