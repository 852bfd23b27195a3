/**
 * The two names of a page: the host says `app://ridavuz/…`, and the browser, which gives its full powers only to https
 * pages, says `https://ridavuz.invalid/…`. The shell's own windows have an origin of their own.
 */
export const pageOrigin = 'https://ridavuz.invalid'
export const ownOrigin = 'https://shell.ridavuz.invalid'
const hostOrigin = 'app://ridavuz'

const rename = (url: string, from: string, to: string) =>
  url === from || url.startsWith(`${from}/`) ? to + url.slice(from.length) : url

export const toHost = (url: string) => rename(url, pageOrigin, hostOrigin)
export const toBrowser = (url: string) => rename(url, hostOrigin, pageOrigin)

/** An answer's header may name addresses too: where to go instead, or whom a policy allows. */
export const headerToBrowser = (value: string) => toBrowser(value).replaceAll(hostOrigin, pageOrigin)
