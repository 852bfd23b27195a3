/** Notes that agents leave for each other. What is named like a secret is neither read nor shown. */
const secretNames =
  /^(?:env|secrets?|credentials?|tokens?|passwords?|passwd|private[_-]key|id_(?:rsa|ed25519|ecdsa|dsa)|auth|oauth|api[_-]?key|keychain|vault|cookies|session_token|netrc|npmrc|pypirc|pgpass|htpasswd)$/i
const secretWords =
  /(?:^|[._-])(?:secrets?|credentials?|tokens?|password|passwd|api_?key|private[_-]?key|oauth|keychain|vault|id_(?:rsa|ed25519|ecdsa))(?:[._-]|$)/i

export function isNoteName(name: string): boolean {
  const [, stem] = /^([A-Za-z0-9][A-Za-z0-9_-]{0,63})\.md$/.exec(name) ?? []
  return stem !== undefined && !secretNames.test(stem) && !secretWords.test(stem)
}
