/**
 * What the tools do inside a page, in a world of their own, where nothing that the page has redefined reaches them. All of
 * these are functions as text; what they are about is handed to them.
 */
import { z } from '#core/schema.ts'

/**
 * In characters. textOf in readPage stops at the limit it is handed and cuts the last piece to
 * fit: with 39,990 gathered and a piece of 25 to come, 10 are kept and the text is marked as cut.
 * The line break put before a piece counts too. A limit above this one, handed to readPage, could
 * give a text that ReadResult refuses.
 */
export const readLimit = 40_000

/**
 * Checks what comes back from readPage, whose own cuts are the same numbers: 64 for a tag, 120 for
 * a name, 2048 for an address and 100 controls. Raise one there alone and long pages fail here.
 * The mark for controls is set by more than a full list: a shortened name or address, more than 8
 * labels on a field, or the end of the budget of 10,000 elements or 12,000 text nodes, which page
 * text and names share. After 100 controls, any further element sets it, even one that isn't a
 * control.
 */
export const ReadResult = z.union([
  z.strictObject({ missing: z.literal(true) }),
  z.strictObject({
    text: z.string().max(readLimit),
    controls: z
      .array(
        z.strictObject({
          tag: z.string().max(64),
          text: z.string().max(120),
          href: z.string().max(2048).optional(),
        }),
      )
      .max(100),
    truncated: z.strictObject({ text: z.boolean(), controls: z.boolean() }),
  }),
])

/** The text that a person sees, and what they could press. What stands in fields is theirs alone. */
export const readPage = `(selector, limit) => {
  const root = selector === null ? document.body : document.querySelector(selector)
  if (!root) return { missing: true }

  const states = new Map()
  const hasRole = (element, roles) =>
    (element.getAttribute('role') ?? '').toLowerCase().split(/\\s+/).some((role) => roles.includes(role))
  function look(element, above) {
    const style = getComputedStyle(element)
    const hidden = (element.getAttribute('aria-hidden') ?? '').trim().toLowerCase() === 'true'
    const rendered = above.rendered && !element.hasAttribute('hidden') && !hidden && style.display !== 'none' &&
      Number(style.opacity) > 0 && style.contentVisibility !== 'hidden'
    const secret = element.matches('input, textarea, select, [contenteditable], script, style, template, noscript') ||
      hasRole(element, ['textbox', 'searchbox', 'combobox'])
    return { rendered, shown: rendered && style.visibility === 'visible', secret: above.secret || secret }
  }
  function stateOf(element) {
    const chain = []
    for (let at = element; at && !states.has(at); at = at.parentElement) {
      chain.push(at)
      if (chain.length > 256) return { rendered: false, shown: false, secret: true }
    }
    let state = states.get(chain.at(-1)?.parentElement ?? element) ?? { rendered: true, shown: true, secret: false }
    for (const next of chain.reverse()) states.set(next, (state = look(next, state)))
    return state
  }

  let visited = 0
  const most = 12000
  function textOf(from, limit, nodes) {
    const walker = document.createTreeWalker(from, NodeFilter.SHOW_TEXT)
    const range = document.createRange()
    let text = ''
    let bottom = null
    let cut = false
    let node = null
    for (let count = 0; ; count++) {
      if (count >= nodes || visited >= most || text.length >= limit) {
        cut = cut || walker.nextNode() !== null
        break
      }
      node = walker.nextNode()
      if (!node) break
      visited++
      const parent = node.parentElement
      const state = parent && stateOf(parent)
      if (!state || !state.shown || state.secret || !node.data) continue
      range.selectNodeContents(node)
      const boxes = [...range.getClientRects()].filter(({ width, height }) => width > 0 && height > 0)
      if (!boxes.length) continue
      const space = getComputedStyle(parent).whiteSpace
      const words = space.startsWith('pre') || space === 'break-spaces' ? node.data : node.data.replace(/\\s+/g, ' ')
      const next = (bottom !== null && boxes[0].top >= bottom - 1 ? '\\n' : '') + words
      bottom = boxes.at(-1).bottom
      if (next.length > limit - text.length) cut = true
      text += next.slice(0, limit - text.length)
    }
    return { text: text.trim().slice(0, limit), cut }
  }

  const page = textOf(root, limit, 10000)
  const controls = []
  let cut = false
  const all = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT)
  for (let examined = 0, element = root; element; element = all.nextNode()) {
    if (++examined > 10000 || controls.length >= 100 || visited >= most) {
      cut = true
      break
    }
    if (!element.matches('a[href], button, input, textarea, select, summary') && !hasRole(element, ['button'])) continue
    const box = element.getBoundingClientRect()
    if (!(box.width > 0 && box.height > 0) || !stateOf(element).shown) continue
    if (element.parentElement && stateOf(element.parentElement).secret) continue
    const isField = element.matches('input, textarea, select')
    const labels = [...(element.labels ?? [])]
    if (labels.length > 8) cut = true
    const read = (from) => {
      const found = textOf(from, 120, 200)
      if (found.cut) cut = true
      return found.text
    }
    const ways = [
      () => element.getAttribute('aria-label'),
      () => element.getAttribute('placeholder'),
      () => labels.slice(0, 8).map(read).join(' '),
      () => (element.matches('input[type=button i], input[type=submit i], input[type=reset i]') ? element.getAttribute('value') : ''),
      () => (isField ? '' : read(element)),
    ]
    let name = ''
    for (const way of ways) if ((name = (way() ?? '').trim())) break
    const href = typeof element.href === 'string' ? element.href : ''
    if (name.length > 120 || href.length > 2048) cut = true
    controls.push({
      tag: element.localName.slice(0, 64),
      text: name.slice(0, 120),
      ...(href ? { href: href.slice(0, 2048) } : {}),
    })
  }
  return { text: page.text, controls, truncated: { text: page.cut, controls: cut } }
}`

/**
 * Clicks the first match of the selector or, without one, an element by its name; the text must
 * then be a string. Only elements with a size are searched by name, which is the visible text,
 * else the value, else the aria-label. An equal name goes before one that contains the text: for
 * "Send", a button "Send" wins over "Send feedback" even when it comes later in the page. Case
 * doesn't matter. True means that a target was found and the click is due, not that it has
 * happened; false means that nothing matched.
 */
export const clickInPage = `(selector, text) => {
  function find() {
    if (selector !== null) return document.querySelector(selector)
    const wanted = text.toLowerCase()
    const named = [...document.querySelectorAll(
      'a, button, [role="button"], input[type="submit"], input[type="button"], summary, label',
    )].filter((element) => {
      const { width, height } = element.getBoundingClientRect()
      return width > 0 && height > 0
    })
    const nameOf = (element) =>
      (element.innerText || element.value || element.getAttribute('aria-label') || '').trim().toLowerCase()
    return named.find((element) => nameOf(element) === wanted) ?? named.find((element) => nameOf(element).includes(wanted))
  }
  const target = find()
  if (!target) return false
  target.scrollIntoView({ block: 'center' })
  // The answer goes first: what a click opens may hold the page.
  setTimeout(() => target.click(), 0)
  return true
}`

/** False also when the field doesn't take the keyboard: what is typed would land in another one. */
export const focusField = `(selector, label) => {
  const fields = [...document.querySelectorAll('input, textarea, [contenteditable="true"]')]
  const nameOf = (field) =>
    [
      ...['aria-label', 'placeholder', 'name', 'id'].map((name) => field.getAttribute(name)),
      ...[...(field.labels ?? [])].map((label) => label.innerText),
    ].filter(Boolean).join(' ').toLowerCase()
  const focused = fields.includes(document.activeElement) ? document.activeElement : fields[0]
  const target = selector !== null
    ? document.querySelector(selector)
    : label !== null ? fields.find((field) => nameOf(field).includes(label.toLowerCase())) : focused
  if (!target) return false
  target.scrollIntoView({ block: 'center' })
  target.focus()
  if (!target.contains(document.activeElement)) return false
  if (typeof target.select === 'function') target.select()
  else getSelection().selectAllChildren(target)
  return true
}`
