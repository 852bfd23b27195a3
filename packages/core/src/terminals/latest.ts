/** What a terminal has shown of late, in the words in which it was written. */

/** All lengths count UTF-16 units, as the page does. */
const most = 524_288
const piece = 32_768
/** A replay begins with a whole line when one begins this soon. */
const firstLineWithin = 4096

/** "\x1bc" makes the terminal new; the others switch its modes. */
const switches = /\x1b(?:c|\[\?([\d;]+)([hl]))/g
const unfinished = /\x1b(?:\[(?:\?[\d;]{0,40})?)?$/
/** A page of its own for a program that takes the whole screen. When it goes, all is as it was before. */
const ownPage = '1049'
/** Older ways to say that. */
const isOwnPage = (mode: string) => [ownPage, '1047', '47'].includes(mode)
/** These move the cursor or clear the screen. */
const isDeed = (mode: string) => ['3', '6', '1048'].includes(mode)

export function createLatest() {
  let lines = createTail()
  let page: ReturnType<typeof createTail> | null = null
  const modes = new Map<string, string>()
  /** The beginning of a switch whose end is still to come. */
  let rest = ''

  const write = (text: string) => (page ?? lines).add(text)

  function set(mode: string, to: string) {
    if (isOwnPage(mode)) page = to === 'h' ? (page ?? createTail()) : null
    // No terminal has longer ones.
    else if (mode.length <= 4) modes.set(mode, to)
  }

  return {
    add(text: string) {
      const all = rest + text
      let written = 0
      for (const { index, 0: words, 1: named, 2: to } of all.matchAll(switches)) {
        write(all.slice(written, index))
        written = index + words.length
        if (named && to) {
          for (const mode of named.split(';')) set(mode, to)
          if (!named.split(';').some(isOwnPage)) write(words)
        } else {
          page = null
          lines = createTail()
          modes.clear()
        }
      }
      rest = unfinished.exec(all.slice(written))?.[0] ?? ''
      write(all.slice(written, all.length - rest.length))
    },

    /** The line that is being written stays. */
    clear() {
      const text = lines.text()
      lines = createTail()
      lines.add(text.slice(text.lastIndexOf('\n') + 1))
    },

    text() {
      const text = lines.text()
      const line = lines.isTrimmed ? text.indexOf('\n') : -1
      const whole = line >= 0 && line < firstLineWithin ? text.slice(line + 1) : text
      const now = [...modes].map(([mode, to]) => (isDeed(mode) ? '' : `\x1b[?${mode}${to}`))
      return `${whole}${page ? `\x1b[?${ownPage}h${page.text()}` : ''}${now.join('')}${rest}`
    },

    /** Lines are missing at its beginning. */
    get isTrimmed() {
      return lines.isTrimmed
    },
    /** The program that has the whole screen must draw it anew: what it drew first is gone. */
    get isPatchy() {
      return page?.isTrimmed ?? false
    },
  }
}

/** The end of a long text, in pieces: cutting one string anew for each letter would copy all of it every time. */
function createTail() {
  const pieces = ['']
  let length = 0
  let isTrimmed = false
  return {
    add(text: string) {
      const last = pieces.at(-1)!
      if (last.length + text.length <= piece) pieces[pieces.length - 1] = last + text
      else pieces.push(text)
      length += text.length
      if (length > most) isTrimmed = true
      while (length - pieces[0]!.length >= most) length -= pieces.shift()!.length
    },
    text: () => pieces.join('').slice(-most),
    get isTrimmed() {
      return isTrimmed
    },
  }
}
