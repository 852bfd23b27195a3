/** What should not leave this computer by accident. */
import { redactSecretsUpper } from '#core/secrets/redact.ts'
import { normalizeVuzezTemplate } from '#core/templates/template.ts'
import { type Fields, firstWritten } from './cards.ts'

const privateFields = new Set([
  ...['memory', 'MEMORY.md', 'memoryMd', 'user', 'USER.md', 'userMd', 'secrets', 'tokens', 'credentials', 'grants'],
  ...['messages', 'transcript', 'transcripts', 'homeThreadId', 'accountAgentId'],
])

/** What sharing a Vuzez leaves out, and what it takes along. */
export function templateShareReport(template: Fields) {
  const shared = normalizeVuzezTemplate(template)
  const strippedKeys = Object.keys(template).filter((key) => privateFields.has(key))
  if (firstWritten(template.createdAt) && !shared.createdAt) strippedKeys.push('createdAt')
  const { name, purpose, soul, instructions, createdAt } = template
  const words = [name, purpose, soul, instructions, createdAt].filter((text) => typeof text === 'string').join('\n')
  return {
    strippedKeys,
    redactedSecrets: redactSecretsUpper(words) !== words,
    includedFields: Object.keys(shared).filter((key) => key !== 'version'),
  }
}

const sensitiveNames = new Set([
  ...['.git', '.ssh', '.aws', '.gnupg', '.kube', '.docker', 'secrets'],
  ...['.npmrc', '.netrc', '.pypirc', '.pgpass', '.htpasswd', 'id_rsa', 'id_ed25519', 'id_ecdsa', 'id_dsa'],
  ...['credentials.json', 'secrets.json', 'secrets.yaml', 'secrets.yml', 'secrets.toml'],
])
const sensitiveShape = /^\.env\.|\.(?:env|pem|key|p12|pfx|kdbx|keystore|jks)$/

/** A file that is likely to hold keys, or lies in a folder that does. No path at all counts too. */
export function isSensitivePath(path: string): boolean {
  const plain = path.trim().toLowerCase().replaceAll('\\', '/').replace(/^\.\//, '')
  const names = plain.split('/').filter(Boolean)
  return !names.length || names.some((name) => sensitiveNames.has(name) || sensitiveShape.test(name))
}
