import { putInto, putIntoHead, readDocument, runScripts, takeScripts } from '#renderer/hosts/document.ts'

const runs = new Set([
  ...['', 'module', 'text/javascript', 'application/javascript'],
  ...['text/ecmascript', 'application/ecmascript'],
])

/** Some name their letters too. */
const typeOf = (written: string) => written.split(';', 1)[0]!.trim().toLowerCase()

/** What its styles may ask for. */
const ownAttributes = ['class', 'lang', 'dir', 'data-theme', 'data-mode']

/** Makes the page that of a tool server's app, with the data that it keeps in scripts of other types. */
export function mountMcpAppDocument(html: string): void {
  const made = readDocument(html)
  putIntoHead(made.head.querySelectorAll('style'), 'data-mcp-app-style')
  copyAttributes(made.documentElement, document.documentElement)
  copyAttributes(made.body, document.body)
  const scripts = takeScripts(made, runs, typeOf)
  putIntoHead(made.head.querySelectorAll('script'), 'data-mcp-app-data')
  putInto(document.body, made)
  runScripts(document.body, scripts)
}

function copyAttributes(from: Element, to: Element) {
  for (const name of ownAttributes) {
    const value = from.getAttribute(name)
    if (value !== null) to.setAttribute(name, value)
  }
}
