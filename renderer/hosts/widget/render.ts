import { putInto, putIntoHead, readDocument, runScripts, takeScripts } from '#renderer/hosts/document.ts'

const runs = new Set(['', 'text/javascript', 'application/javascript', 'module'])

/** Puts a document into the page: its styles apply, and the scripts that are written in it run in their order. */
export function renderWidget(root: HTMLElement, html: string): void {
  const made = readDocument(html)
  putIntoHead(made.head.querySelectorAll('style'), 'data-widget-style')
  const scripts = takeScripts(made, runs)
  for (const data of made.querySelectorAll('script')) data.remove()
  putInto(root, made)
  runScripts(root, scripts)
}
