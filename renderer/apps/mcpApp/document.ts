/**
 * The text of an app's page, made ready for its frame. The frame has a policy of its own and reads the text with a parser;
 * this stands before both, and never lets through a tag that would load another document.
 */

const MCP_APP_CSP =
  "default-src 'none'; script-src 'self' 'unsafe-inline'; style-src 'self' 'unsafe-inline'; img-src data: blob:; " +
  "font-src data:; media-src data: blob:; connect-src 'none'; object-src 'none'; base-uri 'none'; form-action 'none'; " +
  "frame-src 'none'"

const ownHead = `<!doctype html><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${MCP_APP_CSP}">`

export const wrapMcpAppDocument = (html: string): string =>
  ownHead + sanitizeMcpAppHtml(html).replace(/^\ufeff?\s*<!doctype[^>]*>/i, '')

const MOST_PASSES = 8

/** What is left when a tag is gone can be another one. */
export function sanitizeMcpAppHtml(html: string): string {
  let text = html
  for (let pass = 0; pass < MOST_PASSES; pass++) {
    const next = stripEmbeddingTags(text)
    if (next === text) break
    text = next
  }
  return text
}

const embedding = new Set(['base', 'iframe', 'frame', 'frameset', 'object', 'embed', 'applet', 'link'])
/** In these everything is text up to their own end. */
const textOnly = new Set(['script', 'style', 'textarea', 'title', 'xmp', 'noembed', 'noframes'])

const tagStart = /<(\/?)([a-z0-9-]+)(?=$|[ \t\n\r\f/>])/iy

function stripEmbeddingTags(html: string): string {
  let kept = ''
  let keptTo = 0
  for (let at = html.indexOf('<'); at !== -1; at = html.indexOf('<', at)) {
    if (html.startsWith('<!--', at)) {
      at = endOfComment(html, at + 4)
      continue
    }
    tagStart.lastIndex = at
    const [start, closing, written] = tagStart.exec(html) ?? []
    if (!start || !written) {
      at++
      continue
    }
    const name = written.toLowerCase()
    const { end, hasHttpEquiv } = skipAttributes(html, at + start.length)
    if (embedding.has(name) || (name === 'meta' && !closing && hasHttpEquiv)) {
      kept += `${html.slice(keptTo, at)} `
      keptTo = end
    }
    at = !closing && textOnly.has(name) ? endOfText(html, end, name) : end
  }
  return kept + html.slice(keptTo)
}

function endOfComment(html: string, from: number): number {
  const [atOnce] = /^-?>/.exec(html.slice(from, from + 2)) ?? []
  if (atOnce) return from + atOnce.length
  const end = /--!?>/g
  end.lastIndex = from
  return end.test(html) ? end.lastIndex : html.length
}

function endOfText(html: string, from: number, name: string): number {
  const end = new RegExp(`</${name}(?=$|[ \\t\\n\\r\\f/>])`, 'gi')
  end.lastIndex = from
  return end.test(html) ? skipAttributes(html, end.lastIndex).end : html.length
}

const between = /[ \t\n\r\f/]*/y
const attribute = /([^ \t\n\r\f=>/]*)[ \t\n\r\f]*(?:=[ \t\n\r\f]*(?:"[^"]*(?:"|$)|'[^']*(?:'|$)|[^ \t\n\r\f>]*))?/y

/** To behind the tag. A ">" within quotes isn't its end. */
function skipAttributes(html: string, from: number) {
  let at = from
  let hasHttpEquiv = false
  for (;;) {
    between.lastIndex = at
    between.test(html)
    at = between.lastIndex
    if (at >= html.length || html[at] === '>') return { end: Math.min(at + 1, html.length), hasHttpEquiv }
    attribute.lastIndex = at
    const name = attribute.exec(html)?.[1]
    hasHttpEquiv ||= name?.toLowerCase() === 'http-equiv'
    at = attribute.lastIndex
  }
}
