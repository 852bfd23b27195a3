/*
 * Turns what is known of a provider's credential into a short translated label. A table leads the
 * different names of a source to shared text keys, and the credential's state is asked before its
 * source.
 */
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

interface Credential {
  credentialSource?: string | null | undefined
  credentialState?: string | null | undefined
}

const bySource = new Map<string, TextKey>([
  ['local', 'models.source.local'],
  ['no_auth', 'models.source.local'],
  ['secret_store', 'connect.method.key'],
  ['account_session', 'connect.line.uses_account'],
  ['env', 'models.source.env'],
  ['environment', 'models.source.env'],
  ['config', 'models.source.config'],
  ['config_file', 'models.source.config'],
  ...['external_auth', 'oauth', 'browser', 'chatgpt', 'session'].map((source): [string, TextKey] => [
    source,
    'models.source.signin',
  ]),
])

/** Where a provider's key or sign-in comes from; null where that says nothing to a person. */
export function credentialSourceLabel({ credentialSource, credentialState }: Credential): string | null {
  // These states win over any source: with `local` and "env" the label is the local one. Otherwise
  // the source counts in small letters, and a missing or unknown one gives null.
  const isOwn = credentialState === 'local' || credentialState === 'no_auth'
  const key = isOwn ? 'models.source.local' : bySource.get(credentialSource?.toLowerCase() ?? '')
  return key ? translate(key) : null
}
