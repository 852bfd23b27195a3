/** How a document that others made comes into a page of ours: its styles apply and its own scripts run, and nothing else is loaded. */

/** These could load other documents, or say what this one may do. */
const embedding = 'base, iframe, frame, frameset, object, embed, applet, link, meta[http-equiv]'

export function readDocument(html: string): Document {
  const made = new DOMParser().parseFromString(html, 'text/html')
  for (const element of made.querySelectorAll(embedding)) element.remove()
  return made
}

export interface OwnScript {
  isModule: boolean
  text: string
}

/**
 * Takes the scripts out of the document, and answers those that run here. Types that aren't among these are data, and stay
 * in it. `typeOf` tells the type that is meant by what is written.
 */
export function takeScripts(
  made: Document,
  runs: ReadonlySet<string>,
  typeOf = (written: string) => written.trim().toLowerCase(),
): OwnScript[] {
  return [...made.querySelectorAll('script')].flatMap((script) => {
    const [type, text] = [typeOf(script.getAttribute('type') ?? ''), script.textContent]
    const isElsewhere = script.hasAttribute('src')
    if (!isElsewhere && !runs.has(type)) return []
    script.remove()
    return isElsewhere || !text.trim() ? [] : { isModule: type === 'module', text }
  })
}

/** In the place of what an earlier document has put there. */
export function putIntoHead(elements: Iterable<Element>, mark: string): void {
  for (const old of document.head.querySelectorAll(`[${mark}]`)) old.remove()
  for (const element of elements) {
    const copy = document.importNode(element, true)
    copy.setAttribute(mark, 'true')
    document.head.append(copy)
  }
}

export const putInto = (root: HTMLElement, { body }: Document): void =>
  root.replaceChildren(...[...body.childNodes].map((node) => document.importNode(node, true)))

/** In their order. This page has loaded long ago, but who waits for that has only come: it is told once more, after all of them. */
export function runScripts(root: HTMLElement, scripts: readonly OwnScript[]): void {
  for (const script of scripts) run(root, script)
  run(root, { isModule: true, text: loaded }).remove()
}

const loaded = `
  document.dispatchEvent(new Event('DOMContentLoaded', { bubbles: true }))
  dispatchEvent(new Event('load'))`

/** One that came with the document would never run. */
function run(root: HTMLElement, { isModule, text }: OwnScript) {
  const script = document.createElement('script')
  if (isModule) script.type = 'module'
  script.textContent = text
  root.append(script)
  return script
}
