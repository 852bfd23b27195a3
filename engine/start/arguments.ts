export type Command =
  | { kind: 'version' }
  | { kind: 'app-server'; host: string; port: number }
  | { kind: 'sign-in'; server: string }
  /** Tells who the running Engine is that a line on the input names. */
  | { kind: 'describe' }
  | { kind: 'mistake'; message: string }

const usage = `Usage: ridavuz app-server --http --host 127.0.0.1 --port <port>
       ridavuz mcp login <connector>`

/** What was asked for on the command line. */
export function readArguments(words: string[]): Command {
  const mistake = (message: string): Command => ({ kind: 'mistake', message: `${message}\n${usage}` })
  if (words[0] === '--version') return { kind: 'version' }
  if (words[0] === 'mcp') {
    const [, task, server, ...more] = words
    const isWhole = task === 'login' && server && !more.length
    return isWhole ? { kind: 'sign-in', server } : mistake('Say which connector you want to sign in to.')
  }
  if (words[0] !== 'app-server') return mistake(words[0] ? `Unknown command: ${words[0]}` : 'What should it do?')
  if (words.includes('--describe-target')) {
    const isWhole = words.slice(1).join(' ') === '--stdio --attach-only --native-runtime --describe-target'
    return isWhole ? { kind: 'describe' } : mistake('It describes only an Engine that runs.')
  }
  const given = new Map<string, string>()
  for (let at = 1; at < words.length; at++) {
    const name = words[at] ?? ''
    if (name === '--http') continue
    if (name !== '--host' && name !== '--port') return mistake(`Unknown option: ${name}`)
    given.set(name, words[++at] ?? '')
  }
  const host = given.get('--host') ?? '127.0.0.1'
  const port = Number(given.get('--port') ?? 0)
  if (!isLoopback(host)) return mistake(`The Engine listens on this computer only, not on ${host}.`)
  if (!Number.isInteger(port) || port < 0 || port > 65_535) return mistake('That is no port.')
  return { kind: 'app-server', host, port }
}

/** By number only: what a name leads to is decided elsewhere. */
const isLoopback = (host: string) => /^127(\.\d{1,3}){3}$/.test(host) || host === '::1'
