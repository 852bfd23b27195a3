/**
 * Finds the command that installs, updates or signs in a coding agent in what an agent has written, so that a button can
 * run it. Only what these lists name is ever offered.
 */
export interface SetupCommand {
  command: string
  kind: 'install' | 'update' | 'login'
}

const AGENT_CLIS = new Set([
  'agy',
  'claude',
  'codex',
  'muse',
  'grok',
  'copilot',
  'opencode',
  'kimi',
  'qwen',
  'bmh',
  'devin',
  'cursor-agent',
  'cline',
  'goose',
  'junie',
  'amp',
  'auggie',
  'qodercli',
  'droid',
  'codebuddy',
  'minimax-code',
  'deepagents-acp',
  'ridavuz',
  'gh',
  'aws',
])

const AGENT_PACKAGES = new Set([
  'ridavuz',
  '@agentclientprotocol/claude-agent-acp',
  '@agentclientprotocol/codex-acp',
  '@zed-industries/claude-code-acp',
  '@zed-industries/codex-acp',
  '@anthropic-ai/claude-code',
  '@openai/codex',
  '@brellum-ai/bmh',
  'cline',
  'opencode-ai',
  '@augmentcode/auggie',
  '@qwen-code/qwen-code',
  '@bex-co/muse-code-acp',
  '@minimax-ai/code',
  'deepagents-acp',
  '@factory/cli',
  'pi-acp',
])

const LOGIN_ARGUMENTS = new Set(['login', '--login', 'auth', 'configure', 'auth login', 'sso login', 'acp --login'])

/** A package as it may be installed, with its version if that is one; null for all others. */
export function normalizeSetupPackage(spec: string): string | null {
  if (!spec || spec.includes('..') || /^[/.]/.test(spec)) return null
  const slash = spec.startsWith('@') ? spec.indexOf('/') : 0
  if (spec.startsWith('@') && slash < 2) return null
  const at = spec.indexOf('@', slash)
  const name = at < 0 ? spec : spec.slice(0, at)
  if (!AGENT_PACKAGES.has(name)) return null
  if (at < 0) return name
  const version = spec.slice(at + 1)
  return version === 'latest' || /^\d+\.\d+\.\d+$/.test(version) ? `${name}@${version}` : null
}

export function parseSetupCommand(text: string): SetupCommand | null {
  const line = text.replace(/^ *\$ +/, '').trim()
  if (line.length < 3 || line.length > 140) return null
  if (/https?:\/\/|file:|git\+|[\0-\x1f\x7f]/.test(line)) return null
  const words = line.split(/\s+/)
  if (words.length < 2 || words.length > 4 || !words.every((word) => /^[A-Za-z0-9@._/-]+$/.test(word))) return null
  const [first = '', verb = '', flag, spec = ''] = words
  const program = first.toLowerCase()

  if (words.length === 4 && flag === '-g') {
    const name = normalizeSetupPackage(spec)
    const isInstall = program === 'npm' ? verb === 'i' || verb === 'install' : verb === 'add'
    if (!name || !['npm', 'pnpm', 'bun'].includes(program)) return null
    if (isInstall) return { command: `${program} ${verb} -g ${name}`, kind: 'install' }
    return program === 'npm' && verb === 'update' ? { command: `npm update -g ${name}`, kind: 'update' } : null
  }
  if (!AGENT_CLIS.has(program)) return null
  const given = words.slice(1).join(' ')
  if (given === 'update' || given === 'upgrade') return { command: `${program} ${given}`, kind: 'update' }
  return LOGIN_ARGUMENTS.has(given) ? { command: `${program} ${given}`, kind: 'login' } : null
}

const inBackquotes = /`([^`\r\n]{3,140})`/g
const inWords = /\bnpm\s+(?:i|install|update)\s+-g\s+(?:@[\w.-]+\/)?[\w.-]+(?:@[\w.-]+)?(?=[.,;\s]|$)/i

export function findSetupCommand(text: string | null | undefined): SetupCommand | null {
  for (const [, span = ''] of (text ?? '').matchAll(inBackquotes)) {
    const found = parseSetupCommand(span)
    if (found) return found
  }
  const phrase = inWords.exec(text ?? '')?.[0]
  return phrase ? parseSetupCommand(phrase.replace(/[.,;]+$/, '')) : null
}
