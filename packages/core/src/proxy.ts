/**
 * How programs get out of a company's network: by variables that Node's `fetch` doesn't know. Host and Engine read them
 * here, each with an `EnvHttpProxyAgent` that all its requests go through.
 */
import { parseUrl } from './web.ts'

/** What leads back to this computer never takes the way out. */
const here = ['localhost', '127.0.0.1', '[::1]']

/** The agent's options; null when nothing has to take a proxy. */
export function proxyIn(environment: Readonly<Record<string, string | undefined>>) {
  const read = (name: string) => (environment[name.toLowerCase()] ?? environment[name] ?? '').trim()
  const [httpProxy, httpsProxy] = [read('HTTP_PROXY'), read('HTTPS_PROXY')].map(addressOf) as [string, string]
  const noProxy = read('NO_PROXY')
  if ((!httpProxy && !httpsProxy) || noProxy === '*') return null
  return { httpProxy, httpsProxy, noProxy: [noProxy, ...here].join() }
}

/** "proxy:3128" is common, too. Nothing for what can't be one. */
function addressOf(named: string) {
  const url = parseUrl(named.includes('://') ? named : `http://${named}`)
  if (!url || !/^(https?|socks5):$/.test(url.protocol)) return ''
  try {
    // The agent does this too, and with a name or password that isn't well written it would end the program.
    decodeURIComponent(url.username + url.password)
    return url.href
  } catch {
    return ''
  }
}
